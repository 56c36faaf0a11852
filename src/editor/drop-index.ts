/** Returns the new index of the tab at `from` after it is dropped before or after the tab at `over`. */
export function dropIndex(from: number, over: number, after: boolean): number {
  if (from === over) return from
  const gap = after ? over + 1 : over
  return from < gap ? gap - 1 : gap
}
