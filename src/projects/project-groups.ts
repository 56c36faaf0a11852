/*
 * Sorts a project's elements into the headings under which they are displayed.
 * `groupProjectElements` orders the elements, asks `headingOf` for the heading that fits the
 * chosen mode, and collects elements with equal keys. The functions keep no state and leave their
 * input unchanged.
 */
import { plainType } from '@tarn-forge/common/plain-type'
import type { ActiveProjectDetail, ProjectElementNode } from '../../host/projects/channels'
import { type AxIconKind, iconKindForAxType } from '../explorer/ax-icons'

/** In button order. */
export const PROJECT_GROUPING_MODES = [
  { mode: 'folder', label: 'Folder' },
  { mode: 'type', label: 'Type' },
  { mode: 'location', label: 'Location' },
  { mode: 'kind', label: 'Kind' },
] as const

export type ProjectGrouping = (typeof PROJECT_GROUPING_MODES)[number]['mode']

export interface ProjectElementGroup {
  /** "" for the elements that are in no folder. */
  key: string
  label: string
  icon: AxIconKind
  elements: ProjectElementNode[]
}

/**
 * Doubles as the mark by which the sort puts this group last, and by which other code recognizes
 * it.
 */
export const UNRESOLVED_GROUP_KEY = '__unresolved__'

const { compare } = new Intl.Collator()

/**
 * Accepts any stored value; one that is no known mode, such as "tree" or undefined, becomes
 * "folder".
 */
export function normalizeGrouping(stored: unknown): ProjectGrouping {
  return PROJECT_GROUPING_MODES.find(({ mode }) => mode === stored)?.mode ?? 'folder'
}

export function elementsOf({ rootElements, folders }: ActiveProjectDetail): ProjectElementNode[] {
  return [...rootElements, ...folders.flatMap(({ elements }) => elements)]
}

/** Identifies an element within a project; names are case-insensitive. */
export const elementKey = (axType: string, name: string) => `${axType}/${name}`.toLowerCase()

/** The model folder in a path of the form package/model/type/file. */
export function elementLocation(filePath: string | null): string | undefined {
  // "FleetPackage/Fleet/AxClass/Gone.xml" gives "Fleet". Empty parts are dropped first, so a
  // leading slash does not shift the position. Null or a path of one part gives undefined.
  return filePath?.split(/[/\\]/).filter(Boolean)[1]
}

/** Returns the groups in display order, without empty ones; each is sorted by type, then by name. */
export function groupProjectElements(
  elements: ProjectElementNode[],
  mode: ProjectGrouping,
): ProjectElementGroup[] {
  const groups = new Map<string, ProjectElementGroup>()
  // Sorting before the grouping is what puts the elements in order inside their groups. `toSorted`
  // copies, so the caller's array keeps its order.
  for (const element of elements.toSorted((a, b) => compare(a.axType, b.axType) || compare(a.name, b.name))) {
    const heading = headingOf(element, mode)
    const group = groups.get(heading.key) ?? { ...heading, elements: [] }
    group.elements.push(element)
    groups.set(group.key, group)
  }
  const rank = ({ key }: ProjectElementGroup) => Number(key === UNRESOLVED_GROUP_KEY)
  // The unresolved group has rank 1 and the others 0, so it comes last whatever its key. The key
  // "" sorts before other folders.
  return [...groups.values()].sort((a, b) => rank(a) - rank(b) || compare(a.key, b.key))
}

function headingOf(
  { axType, folder, filePath }: ProjectElementNode,
  mode: ProjectGrouping,
): Omit<ProjectElementGroup, 'elements'> {
  switch (mode) {
    case 'folder':
      return { key: folder, label: folder, icon: 'folder' }
    case 'type':
      return { key: axType, label: plainType(axType), icon: iconKindForAxType(axType) }
    case 'location': {
      const location = elementLocation(filePath)
      return location
        ? { key: location, label: location, icon: 'folder' }
        : { key: UNRESOLVED_GROUP_KEY, label: '(unresolved)', icon: 'unknown' }
    }
    case 'kind':
      // "AxTableExtension" counts as an extension and "AxTable" as a new object; only the end of
      // the type name matters.
      return /extension$/i.test(axType)
        ? { key: 'extensions', label: 'Extensions', icon: 'class' }
        : { key: 'new-objects', label: 'New objects', icon: 'unknown' }
  }
}
