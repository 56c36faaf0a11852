import { isDeepStrictEqual } from 'node:util'
import { includesName, sameName } from '@tarn-forge/common/model-rules'
import type { MemberKind, MemberUse, MemberUses } from '@tarn-forge/metadata-index/rows'
import type { DesignerIssue } from '@tarn-forge/xml-metadata/designer/issues'
import type { RenamedNode } from '@tarn-forge/xml-metadata/designer/names'
import { type DesignerSession, renamedNodes } from '@tarn-forge/xml-metadata/designer/session'
import { isNode, textOf, type XmlValue } from '@tarn-forge/xml-metadata/object-tree'
import type { ElementLookups } from './element-designer'
import { nameUses } from './name-uses'

/** The user waits for the lookups, and a deleted tab page can have a hundred controls. The next edits look up the rest. */
const MAX_LOOKUPS = 20

const NOUNS: Record<MemberKind, string> = {
  field: 'Field',
  dataSource: 'Data source',
  control: 'Control',
  enumValue: 'Enum value',
}

/** Warns about the elements that still use the old names of an element's renamed and deleted parts. */
export function createRenameWarnings(
  session: DesignerSession,
  elementName: string,
  kindOf: (node: RenamedNode) => MemberKind,
  findMemberUses: ElementLookups['findMemberUses'],
) {
  const usesOf = new Map<string, MemberUses>()
  /** The methods of a data source or control are deleted with it. */
  function withoutDeletedCode(use: MemberUse): MemberUse[] {
    const isOwn = Object.hasOwn(session.fileRaw, use.type) && sameName(use.name, elementName)
    if (!isOwn || use.methods.length === 0) return [use]
    const left = ['classDeclaration', ...methodNames(session.root.SourceCode)]
    const methods = use.methods.filter((name) => includesName(left, name))
    return methods.length > 0 ? [{ ...use, methods }] : []
  }
  const memberOf = (node: RenamedNode) => `${kindOf(node)} ${elementName} ${node.oldName}`

  async function lookUp() {
    const unknown = renamedNodes(session)
      .map(memberOf)
      .filter((member) => usesOf.get(member)?.partial ?? true)
    await Promise.all(
      unknown.slice(-MAX_LOOKUPS).map(async (member) => usesOf.set(member, await findMemberUses(member))),
    )
  }

  return {
    /** Call it after each edit that can rename or delete a part, and before a save. Incomplete answers are asked again. */
    lookUp,
    issues,
    /** Asks incomplete answers again. Returns whether the warnings have changed. */
    async recheck(): Promise<boolean> {
      const before = issues()
      await lookUp()
      return !isDeepStrictEqual(issues(), before)
    },
  }

  function issues(): DesignerIssue[] {
    return renamedNodes(session).flatMap((node) => {
      const { nodeId, oldName, newName } = node
      // X++ ignores letter case, so the old spelling still works.
      const isSame = newName !== undefined && sameName(oldName, newName)
      const found = usesOf.get(memberOf(node))
      if (isSame || !found) return []
      const uses = found.uses.flatMap(withoutDeletedCode)
      const part = `${NOUNS[kindOf(node)]} "${oldName}"`
      if (uses.length === 0) {
        if (!found.partial) return []
        const message = `${part} may still be used elsewhere: the index isn't complete yet.`
        return { severity: 'warning', code: 'old-name-unchecked', message }
      }
      const users = nameUses({ uses, partial: found.partial })
      const issue = { severity: 'warning', code: 'old-name-in-use' } as const
      if (newName === undefined)
        return { ...issue, message: `${part} was deleted, but is still used by ${users}.` }
      const message = `${part} is now "${newName}", but the old name is still used by ${users}.`
      return { ...issue, message, nodeId, propertyKey: 'Name' }
    })
  }
}

function methodNames(code: XmlValue | undefined): string[] {
  if (!isNode(code)) return []
  return Object.entries(code).flatMap(([tag, value]) =>
    [value].flat().flatMap((child) => {
      return tag === 'Method' && isNode(child) ? textOf(child.Name) : methodNames(child)
    }),
  )
}
