import type { XppNode } from '@tarn-forge/xpp-parser'
import { type CodePosition, findDeclaration } from './code-position'
import type { DeclaringType, Relation } from './declaring-type'
import { formPartOfType, isFormText } from './form-part'
import { isSameName } from './members'
import { createNameResolver, type NameResolver } from './name-resolution'
import { functionAround, isMember } from './name-syntax'
import { openingOf } from './type-resolver'
import type { WordInCode } from './word-uses'
import type { WorkspaceIndex } from './workspace'

/** More calls on each other's results are generated code. */
const MAX_CALLS = 40

/**
 * Returns a function that reports whether a word, which has the name of the member and can name one of its kind,
 * means the member of this type and not one of another.
 */
export function createMemberMatcher(
  workspace: WorkspaceIndex,
  type: DeclaringType,
): (use: WordInCode) => Relation {
  const resolvers = new WeakMap<object, NameResolver>()

  /** Finding the type of an expression needs much of its document, so it is tried only if no declaration is near. */
  function resolverFor(scope: CodePosition): NameResolver {
    const known = resolvers.get(scope.tree)
    if (known) return known
    const resolver = createNameResolver(scope, workspace)
    resolvers.set(scope.tree, resolver)
    return resolver
  }

  /** The relation of a member that follows a dot. */
  function relationAfterDot(token: XppNode, scope: CodePosition): Relation {
    const receiver = token.previousToken!.previousToken
    const declared = typeOfExpression(receiver, scope)
    if (declared) return type.relationTo(declared)
    // The text of a macro has a tree of its own, in which no variable is declared.
    if (token.tree !== scope.tree) return 'possible'
    const found = resolverFor(scope).typeOf(receiver)
    if (found === null) return 'possible'
    if (formPartOfType(found) === undefined) return type.relationTo(found)
    return (type.formPart !== undefined && relationToOwner(token, scope)) || 'none'
  }

  /** Returns the type of the expression that ends with the token, if the index and declarations nearby have it. */
  function typeOfExpression(end: XppNode | null, scope: CodePosition, calls = 0): string | null {
    if (end?.text !== ')') return declaredTypeOf(end, scope)
    if (calls > MAX_CALLS) return null
    const called = openingOf(end)?.previousToken
    const before = called?.previousToken
    if (!called || !before) return null
    if (before.is('new')) return called.text
    const isMethod = before.text === '::' || before.text === '.'
    const owner =
      before.text === '::'
        ? before.previousToken?.text
        : typeOfExpression(before.previousToken, scope, calls + 1)
    return isMethod && owner ? type.returnTypeOf(owner, called.text) : null
  }

  /** The relation to the type in which the name is resolved; null if it isn't found. */
  function relationToOwner(token: XppNode, scope: CodePosition): Relation | null {
    const [found] = token.tree === scope.tree ? resolverFor(scope).declarationsOf(token) : []
    if (!found?.owner) return null
    if (type.declares(found.owner, found.formPart)) return 'certain'
    return found.formPart === undefined ? type.relationTo(found.owner) : 'none'
  }

  /** The relation of a name without a qualifier. */
  function relationOfName(token: XppNode, scope: CodePosition): Relation {
    const around = functionAround(token)
    const isCalled = token.nextToken?.text === '('
    if (around && !isCalled && /(?:str|num|pname)$/i.test(around.name)) {
      const [owner] = around.arguments
      if (owner === undefined) return 'possible'
      if (/^formMethod/i.test(around.name)) return type.declares(owner, null) ? 'certain' : 'none'
      if (/^form/i.test(around.name)) return relationToOwner(token, scope) ?? 'none'
      return type.isStatic ? type.relationToStatic(owner) : type.relationTo(owner)
    }
    if (!isCalled) {
      const table = token.tree === scope.tree ? resolverFor(scope).queriedTable(token) : null
      return table === null ? 'possible' : type.relationTo(table)
    }
    if (token.previousToken?.is('next')) return type.relationTo(ownClassIn(scope) ?? '')
    if (type.isGlobal) return isLocalFunction(token) ? 'none' : 'certain'
    return 'none'
  }

  return ({ place, token, scope }) => {
    if (place === 'string') {
      const [isWhole, qualifier] = /^["'](?:(\w+)(?:::|\.))?\w+\s*["']$/.exec(token.text) ?? []
      // In an attribute, it is the name that others know something by, such as the member of a data contract.
      return !isWhole || token.closest('attribute')
        ? 'none'
        : qualifier
          ? type.relationTo(qualifier)
          : 'possible'
    }
    const before = token.previousToken
    if (before?.text === '.') return relationAfterDot(token, scope)
    if (before?.text !== '::') return relationOfName(token, scope)
    const qualifier = before.previousToken?.text ?? ''
    const isStatic = type.isStatic || token.nextToken?.text === '('
    return isStatic ? type.relationToStatic(qualifier) : type.relationTo(qualifier)
  }
}

/** Returns the class or table that a region of code belongs to. */
function ownClassIn({ tree, header }: CodePosition): string | null {
  const [found] = (header?.tree ?? tree).root.descendants('class_declaration', 'interface_declaration')
  return found?.field('name')?.text ?? null
}

/** Returns the type of "this", or the one with which a variable is declared nearby; null for anything else. */
function declaredTypeOf(receiver: XppNode | null, scope: CodePosition): string | null {
  if (!receiver || isMember(receiver)) return null
  if (receiver.is('this')) return isFormText(scope.document.text) ? null : ownClassIn(scope)
  if (!/^\w+$/.test(receiver.text)) return null
  const declared =
    findDeclaration(scope.tree, receiver.text, scope.offset) ??
    (scope.header && findDeclaration(scope.header.tree, receiver.text, 0))
  const declarator = declared?.parent
  const declaration = declarator?.is('init_declarator') ? declarator.parent : declarator
  return declaration?.child('type')?.child('type_identifier')?.text ?? null
}

function isLocalFunction(token: XppNode): boolean {
  const method = token.closest('method_declaration')
  for (const node of method?.descendants('local_function') ?? []) {
    if (isSameName(node.field('name')?.text ?? '', token.text)) return true
  }
  return false
}
