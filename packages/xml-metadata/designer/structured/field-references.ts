import { sameName } from '@tarn-forge/common/model-rules'
import { isChildTag, isNode, textOf, type XmlNode } from '../../object-tree'
import { membersOf, type SetRawCommand } from '../commands'
import type { DesignerIssue } from '../issues'
import { followNames, type NameChange } from '../name-places'
import type { DesignerSession } from '../session'
import { type ListedNode, STRUCTURED_ROOT_NODE_ID } from './documents'
import type { LoadedTable } from './table-document'

/**
 * Returns the commands by which the table's references to a field follow its new name. Without one, the field is about
 * to be deleted: the references go with it, then the indexes and relations without fields, and what names those.
 */
export function followField(
  { document, nodeRaw, root }: LoadedTable & Pick<DesignerSession, 'root'>,
  { id, name }: ListedNode,
  newName?: string,
): SetRawCommand[] {
  const others = document.fields.filter((field) => field.id !== id)
  // Damaged files have several fields of one name, and then the references belong to the one that is left.
  if (others.some((field) => sameName(field.name, name))) return []
  const fields = newName === undefined ? others : document.fields
  const commands = new Map<string, SetRawCommand>()
  const changes: NameChange[] = [{ kind: 'field', names: new Map([[name.toLowerCase(), newName]]) }]
  // Indexes and relations that lose their last field are added to the changes.
  for (const change of changes) {
    const follow = (nodeId: string, tag: string, previousRaw: XmlNode | undefined) => {
      const stored = commands.get(nodeId) ?? (previousRaw && { previousRaw, raw: previousRaw })
      const raw = stored && followNames(tag, stored.raw, change, changes)
      if (raw && raw !== stored.raw) commands.set(nodeId, { type: 'set-raw', nodeId, ...stored, raw })
    }
    follow(STRUCTURED_ROOT_NODE_ID, 'AxTable', root)
    for (const field of fields) follow(field.id, 'AxTableField', nodeRaw.get(field.id))
  }
  return [...commands.values()]
}

/** Warns about what has lost a deleted field. A new field of the same name doesn't get the references back. */
export function lostReferenceWarnings({
  document,
  undoStack,
}: Pick<LoadedTable, 'document'> & Pick<DesignerSession, 'undoStack'>): DesignerIssue[] {
  return undoStack.map(membersOf).flatMap((members): DesignerIssue[] => {
    const removal = members.find((member) => member.type === 'remove-node')
    const edits = members.filter((member) => member.type === 'set-raw')
    if (!removal || edits.length === 0) return []
    const changed: string[] = []
    const removed: string[] = []
    for (const { nodeId, previousRaw, raw } of edits) {
      const field = document.fields.find(({ id }) => id === nodeId)
      for (const key of Object.keys(previousRaw).filter((key) => previousRaw[key] !== raw[key])) {
        if (!isNode(previousRaw[key])) removed.push(field ? `${key} of field "${field.name}"` : key)
        else compareParts(previousRaw[key], raw[key], changed, removed)
      }
    }
    const lists = [
      changed.length > 0 ? ` Changed with it: ${changed.join(', ')}.` : '',
      removed.length > 0 ? ` Removed with it: ${removed.join(', ')}.` : '',
    ]
    const message =
      `Field "${removal.node.properties.Name}" was deleted.${lists.join('')} ` +
      "Adding the field again doesn't restore this; only Undo does."
    return [{ severity: 'warning', code: 'lost-field-references', message }]
  })
}

/** Adds the parts of a list that differ, such as indexes. Unchanged parts are the same objects. */
function compareParts(before: XmlNode, after: XmlNode[string], changed: string[], removed: string[]) {
  for (const tag of Object.keys(before).filter(isChildTag)) {
    const left = isNode(after) ? [after[tag]].flat() : []
    const names = left.filter(isNode).map(nameOf)
    for (const part of [before[tag]].flat()) {
      if (!isNode(part) || left.includes(part)) continue
      const list = names.includes(nameOf(part)) ? changed : removed
      list.push(`${nounOf(tag, part)} "${nameOf(part)}"`)
    }
  }
}

/** A mapping is named by its map. */
function nameOf({ Name, MappingTable }: XmlNode): string {
  return textOf(Name ?? MappingTable)
}

/** Returns "field group" for `AxTableFieldGroup`. An index is unique unless its XML says otherwise. */
function nounOf(tag: string, { AllowDuplicates }: XmlNode): string {
  if (tag === 'AxTableIndex' && !sameName(textOf(AllowDuplicates), 'Yes')) return 'unique index'
  return tag
    .replace(/^AxTable/, '')
    .replace(/(?<=[a-z])(?=[A-Z])/g, ' ')
    .toLowerCase()
}
