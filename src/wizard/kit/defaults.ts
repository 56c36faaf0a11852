/** What the user has changed, by the context or row that holds it. */
const changed = new WeakMap<object, Set<string>>()

/** Called by every binding, for each change by the user. */
export function markChanged(target: object, key: string): void {
  const keys = changed.get(target)
  if (keys) keys.add(key)
  else changed.set(target, new Set([key]))
}

/** Returns whether the user has changed any property of the context or row. */
export function isChanged(target: object): boolean {
  return Boolean(changed.get(target)?.size)
}

/**
 * Sets a value that is derived from others, unless the user has changed it. Call it whenever those may have changed,
 * usually on entering the step.
 */
export function setDefault<Target extends object, Key extends keyof Target & string>(
  target: Target,
  key: Key,
  value: Target[Key],
): void {
  if (!changed.get(target)?.has(key)) target[key] = value
}

/** Like `setDefault`, for a name that can't be blank: emptying it brings the default back. */
export function setDefaultName<Key extends string>(
  target: Record<Key, string>,
  key: Key,
  name: string,
): void {
  if (!target[key].trim()) resetDefault(target, key)
  setDefault(target, key, name)
}

/** Lets a value follow its default again, because nothing of the user's choice is left. */
export function resetDefault(target: object, key: string): void {
  changed.get(target)?.delete(key)
}
