import { sameName } from '@tarn-forge/common/model-rules'
import type { XmlNode } from '../../object-tree'
import type { SetRawCommand } from '../commands'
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
