import type { MemberUse, MemberUses } from '@tarn-forge/metadata-index/rows'

/** The text names this many elements, and counts the rest. */
const MAX_NAMED = 10

/** Names the elements that use something, for a sentence that ends with them. There must be one. */
export function nameUses({ uses, partial }: MemberUses): string {
  const named = uses.slice(0, MAX_NAMED).map(describeUse).join(', ')
  const more = uses.length > MAX_NAMED ? ` and ${uses.length - MAX_NAMED} more` : ''
  return `${named}${more}${partial ? ", and maybe others: the index isn't complete yet" : ''}`
}

function describeUse({ type, name, methods }: MemberUse): string {
  const element = `${type.replace(/^Ax/, '')} ${name}`
  return methods.length > 0 ? `${element} (${methods.join(', ')})` : element
}
