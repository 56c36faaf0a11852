/*
 * Turns a position in code or markup into a search for references. Both functions try the possible
 * meanings of the name in a fixed order, starting with macros, and the first that fits picks the
 * finder, so moving a test changes which search wins. They do no searching themselves but return
 * the steps of that finder.
 */
import type { Steps } from '@tarn-forge/metadata-index/steps'
import type { XppParser } from './analyze'
import type { CodePosition } from './code-position'
import { findMacroReferences, macroDefinedAt } from './macro-references'
import { enumValueInMarkup, fieldInMarkup, methodInMarkup, partInMarkup } from './markup-names'
import { propertyAt } from './markup-property'
import {
  isMethodName,
  namedEnumValue,
  namedField,
  namedMethod,
  namesElement,
  resolveName,
} from './name-resolution'
import { isAttributeName } from './name-syntax'
import type { OpenDocument } from './parsed-documents'
import {
  type FoundReferences,
  findElementReferences,
  findEnumValueReferences,
  findFieldReferences,
  findMethodReferences,
  findReferencesIndexed,
  findWord,
  typesNamedAt,
} from './references'
import { findPartReferences, findVariableReferences } from './variable-references'
import { wordAt, wordStart } from './words'
import type { WorkspaceIndex } from './workspace'

/** Finds the references to whatever the name at a position in code refers to. */
export function findReferencesInCode(
  parser: XppParser,
  code: CodePosition,
  index: WorkspaceIndex,
): Steps<FoundReferences> {
  const near = code.document.uri
  const resolved = resolveName(code, index)
  const { name, token } = resolved
  // On a macro name, `#Foo` is searched as `Foo`, with a null definition if none is found.
  // Elsewhere the position may be where a macro is defined; `code.offset` counts in the tree's
  // text, so the shift turns it into an offset in the document.
  const macro = token?.is('macro_name')
    ? { name: token.text.slice(1), definition: resolved.declaration?.locate() ?? null }
    : macroDefinedAt(code.document, code.offset + code.shift)
  if (macro) return findMacroReferences(index, macro, near)
  const variable = findVariableReferences(parser, code, index, resolved)
  if (variable) return variable
  const field = namedField(resolved)
  if (field) return findFieldReferences(index, field, near)
  const enumValue = namedEnumValue(resolved)
  if (enumValue) return findEnumValueReferences(index, enumValue, near)
  // A keyword's token type is its own text in lower case, so `While` matches `while`. A name that
  // resolved to a declaration is never treated as one.
  const isKeyword =
    !resolved.declaration && (token?.type === name.toLowerCase() || token?.is('primitive_type') === true)
  if (!token || isKeyword) return findWord(index, name, near)
  // For a method declared in `Foo_Extension`, this holds the extended type as owner and
  // `Foo_Extension` as `declaredIn`. If null, the spreads below add nothing and the search goes by
  // name alone.
  const method = namedMethod(resolved)
  if (isMethodName(token)) return findMethodReferences(index, name, { near, ...method }, 'overriding')
  // A class is followed by a bracket, too, in `new Map()` and in attributes.
  if (!method && namesElement(resolved)) {
    // A class name in its own declaration resolves without a type or element type, so the name
    // itself and the document's first `<Ax…` tag stand in: `<AxClass` gives `AxClass`.
    const { type, elementType = /<(Ax\w+)/.exec(code.document.text)?.[1] } = resolved.declaration ?? {}
    return findElementReferences(index, type ?? name, near, elementType ? [elementType] : null)
  }
  // Lets a call such as `foo(` search for methods even if `foo` did not resolve; `new Foo(` and
  // attributes have the bracket but call no method of that name.
  const isCall = token.nextToken?.text === '(' && !token.previousToken?.is('new') && !isAttributeName(token)
  return method || isCall
    ? findMethodReferences(index, name, { near, ...method }, 'all')
    : findReferencesIndexed(index, name, { near })
}

/** Finds the references to whatever the name at an offset in an element's markup declares or refers to. */
export function findReferencesInMarkup(
  parser: XppParser | null,
  document: OpenDocument,
  offset: number,
  index: WorkspaceIndex,
): Steps<FoundReferences> {
  const near = document.uri
  const text = document.getText()
  const name = wordAt(text, offset) ?? ''
  const macro = macroDefinedAt({ uri: near, text }, offset)
  if (macro) return findMacroReferences(index, macro, near)
  const field = fieldInMarkup(document, offset, index)
  if (field) return findFieldReferences(index, field, near)
  const enumValue = enumValueInMarkup(document, offset)
  if (enumValue) return findEnumValueReferences(index, enumValue, near)
  const method = methodInMarkup(document, offset)
  if (method) return findMethodReferences(index, name, { near, ...method }, 'all')
  const property = propertyAt(text, offset)
  // Stays null outside a property, which lets the part test below run and leaves the element
  // search without a filter by type.
  const types = property && typesNamedAt(property, wordStart(text, offset))
  // The entries of a list in a security element are its parts, but have the names of other elements.
  const part = types ? null : partInMarkup(document, offset)
  return part
    ? findPartReferences(parser, { uri: near, text }, index, part)
    : findElementReferences(index, name, near, types)
}
