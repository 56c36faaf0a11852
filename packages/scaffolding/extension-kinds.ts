import type { ScaffoldKind } from '@tarn-forge/common/scaffold-kinds'

export type { ScaffoldKind }
/** How X++ names an extended element: `classStr`, `tableStr` … */
export type ExtensionTargetKind = 'class' | 'table' | 'form' | 'query'

/** In order of precedence among elements that share a name. X++ treats views, maps and entities as tables. */
const KIND_BY_TYPE = new Map<string, ExtensionTargetKind>([
  ['AxClass', 'class'],
  ['AxTable', 'table'],
  ['AxView', 'table'],
  ['AxMap', 'table'],
  ['AxDataEntityView', 'table'],
  ['AxForm', 'form'],
  ['AxQuery', 'query'],
])
const TYPES_WITH_CODE = [...KIND_BY_TYPE.keys()]
const EXTENDED_TYPES: Record<ScaffoldKind, readonly string[]> = {
  tableExtension: ['AxTable'],
  classExtension: TYPES_WITH_CODE,
  cocWrapper: TYPES_WITH_CODE,
  eventHandler: TYPES_WITH_CODE.filter((type) => type !== 'AxQuery'),
}

export function extensionTargetKind(type: string): ExtensionTargetKind | undefined {
  return KIND_BY_TYPE.get(type)
}

/** The element types that a kind can extend. With a `targetKind`, those of other target kinds come last. */
export function extendedTypes(kind: ScaffoldKind, targetKind?: ExtensionTargetKind): string[] {
  const isOther = (type: string) => Number(targetKind !== undefined && KIND_BY_TYPE.get(type) !== targetKind)
  return EXTENDED_TYPES[kind].toSorted((a, b) => isOther(a) - isOther(b))
}

export function canExtend(kind: ScaffoldKind, type: string): boolean {
  return EXTENDED_TYPES[kind].includes(type)
}
