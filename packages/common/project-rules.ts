import { type Result, refuse } from './ipc-result'
import { hasIllegalNameCharacter, isReservedDeviceName } from './validate-name'

/** A project's reference to an element. It is identified by type and name, never by file path. */
export interface ProjectElementRef {
  name: string
  axType: string
  /** A logical folder with "\" separators; "" is the project root. */
  folder: string
}

export interface ProjectTree<Ref extends ProjectElementRef = ProjectElementRef> {
  root: Ref[]
  /** A nested folder is an entry of its own; a folder without references has none. */
  folders: { path: string; elements: Ref[] }[]
}

const STARTUP_OBJECT_TYPES = ['', 'Form', 'Class', 'Output menu item'] as const
export type StartupObjectType = (typeof STARTUP_OBJECT_TYPES)[number]

export interface StartupObjectCheck {
  type: string
  name: string
  indexReady: boolean
  /** The index entry found for the name. */
  element?: { type: string } | null
  /** Absent when the source of the class could not be read. */
  classHasMain?: boolean | null
}

const MAX_PROJECT_NAME_LENGTH = 100
const STARTUP_AX_TYPES = new Map([
  ['Form', 'AxForm'],
  ['Class', 'AxClass'],
  ['Output menu item', 'AxMenuItemOutput'],
])

/** The sort order of names and folders in a project. */
export const compareProjectNames = new Intl.Collator(undefined, { caseFirst: 'lower' }).compare

/** Returns why the trimmed name can't name a project, and thus its file and folder; undefined if it can. */
export function validateProjectName(name: string, existingNames: readonly string[] = []): string | undefined {
  const trimmed = name.trim()
  if (trimmed === '') return 'project name must be a non-empty string'
  if (trimmed.length > MAX_PROJECT_NAME_LENGTH)
    return `project name is too long (${MAX_PROJECT_NAME_LENGTH} chars max)`
  if (hasIllegalNameCharacter(trimmed)) return 'project name cannot contain <>:"/\\|?* or control characters'
  if (trimmed.endsWith('.')) return 'project name cannot end with a dot or space'
  if (isReservedDeviceName(trimmed)) return `"${trimmed}" is a reserved Windows device name`
  if (existingNames.some((existing) => existing.toLowerCase() === trimmed.toLowerCase()))
    return `a project named "${trimmed}" already exists in this workspace`
  return undefined
}

/** Reads a startup type in any spelling, such as "OUTPUT_MENU_ITEM". An unknown type becomes "". */
export function normalizeStartupType(text: string): StartupObjectType {
  const simplify = (type: string) => type.toLowerCase().replace(/[\s_-]/g, '')
  return STARTUP_OBJECT_TYPES.find((type) => simplify(type) === simplify(text)) ?? ''
}

export function axTypeForStartupType(type: string): string | undefined {
  return STARTUP_AX_TYPES.get(type)
}

/** A startup object that can't be verified is accepted with a warning. */
export function validateStartupObject(check: StartupObjectCheck): Result<{ warning?: string }> {
  const { type, indexReady, element, classHasMain } = check
  const name = check.name.trim()
  const warn = (warning: string) => ({ ok: true as const, warning })
  if (!type && !name) return { ok: true }
  if (!type || !name)
    return refuse('Startup Object and Startup Object type must be set together (or both cleared)')
  const required = axTypeForStartupType(type)
  if (!required)
    return refuse(`invalid Startup Object type "${type}" — expected Form, Class, or Output menu item`)
  if (!indexReady) return warn(`startup object "${name}" saved unverified — the metadata index is not ready`)
  if (!element) return warn(`startup object "${name}" was not found in the metadata index — saved unverified`)
  if (element.type.toLowerCase() !== required.toLowerCase())
    return refuse(`startup object "${name}" is a ${element.type}, but type "${type}" requires a ${required}`)
  if (type !== 'Class' || classHasMain) return { ok: true }
  if (classHasMain === false) {
    return refuse(
      `class "${name}" cannot be a Startup Object — it declares no main method (public static void main(Args _args))`,
    )
  }
  return warn(`could not verify that class "${name}" declares main — saved unverified`)
}

/** Returns the logical folder with "\" separators ("" for the root), or undefined if it has a ".." segment. */
export function normalizeFolder(text: string): string | undefined {
  const segments = text
    .split(/[/\\]/)
    .map((segment) => segment.trim())
    .filter(Boolean)
  return segments.includes('..') ? undefined : segments.join('\\')
}

/** Two references name the same element exactly when their keys are equal. */
export function elementRefKey({ axType, name }: Pick<ProjectElementRef, 'axType' | 'name'>): string {
  return `${axType}/${name}`.toLowerCase()
}

export function buildProjectTree<Ref extends ProjectElementRef>(refs: readonly Ref[]): ProjectTree<Ref> {
  const sorted = refs.toSorted(
    (a, b) => compareProjectNames(a.axType, b.axType) || compareProjectNames(a.name, b.name),
  )
  const byFolder = new Map<string, Ref[]>()
  for (const ref of sorted) {
    const elements = byFolder.get(ref.folder)
    if (elements) elements.push(ref)
    else byFolder.set(ref.folder, [ref])
  }
  const root = byFolder.get('') ?? []
  byFolder.delete('')
  const folders = [...byFolder].map(([path, elements]) => ({ path, elements }))
  return { root, folders: folders.sort((a, b) => compareProjectNames(a.path, b.path)) }
}
