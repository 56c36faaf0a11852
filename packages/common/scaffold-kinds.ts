/** The titles of the kinds of extensions, in the order of File > New X++ Object. */
export const SCAFFOLD_TITLES = {
  tableExtension: 'New Table Extension',
  classExtension: 'New Class Extension',
  cocWrapper: 'New CoC Method Wrapper',
  eventHandler: 'New Event Handler',
} as const

export type ScaffoldKind = keyof typeof SCAFFOLD_TITLES

export function isScaffoldKind(kind: unknown): kind is ScaffoldKind {
  return typeof kind === 'string' && Object.hasOwn(SCAFFOLD_TITLES, kind)
}
