import { sameName } from '@tarn-forge/common/model-rules'
import type { MemberUse } from '@tarn-forge/metadata-index/rows'
import type { DesignerIssue } from '@tarn-forge/xml-metadata/designer/issues'
import type { RenamedNode } from '@tarn-forge/xml-metadata/designer/names'

/** The message names this many elements, and counts the rest. */
const MAX_NAMED = 10

/** Warns about the elements that still use the old names of an element's fields or data sources. */
export function createRenameWarnings(
  noun: string,
  elementName: string,
  /** Takes the names of the element and of its member, with a dot between them. */
  findUses: (member: string) => Promise<MemberUse[]>,
) {
  const usesOf = new Map<string, MemberUse[]>()
  return {
    async lookUp(renamed: readonly RenamedNode[]) {
      const unknown = renamed.filter(({ oldName }) => !usesOf.has(oldName))
      await Promise.all(
        unknown.map(async ({ oldName }) => usesOf.set(oldName, await findUses(`${elementName}.${oldName}`))),
      )
    },
    issues: (renamed: readonly RenamedNode[]): DesignerIssue[] =>
      renamed.flatMap(({ nodeId, oldName, newName }) => {
        // X++ ignores letter case, so the old spelling still works.
        const uses = sameName(oldName, newName) ? [] : (usesOf.get(oldName) ?? [])
        if (uses.length === 0) return []
        const named = uses.slice(0, MAX_NAMED).map(describeUse).join(', ')
        const others = uses.length > MAX_NAMED ? ` and ${uses.length - MAX_NAMED} more` : ''
        const message = `${noun} "${oldName}" is now "${newName}", but the old name is still used by ${named}${others}.`
        return { severity: 'warning', code: 'old-name-in-use', message, nodeId, propertyKey: 'Name' }
      }),
  }
}

function describeUse({ type, name, methods }: MemberUse): string {
  const element = `${type.replace(/^Ax/, '')} ${name}`
  return methods.length > 0 ? `${element} (${methods.join(', ')})` : element
}
