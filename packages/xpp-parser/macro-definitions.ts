import type { XppTree } from './tree'

/** What is known about the text of a macro, from the least to the most. */
export enum MacroText {
  /** It may hold any part of a statement. */
  unknown,
  /** Its brackets are balanced. */
  balanced,
  /** It is a literal or an enum value. A name doesn't count, because it could be a type or a declared name. */
  value,
}

/** The macros that a text defines, by name in lower case. */
export type MacroDefinitions = ReadonlyMap<string, MacroText>

/** Returns the macros that are defined in a text. If one is defined several times, the least known text counts. */
export function macroDefinitions(tree: XppTree): MacroDefinitions {
  const directives = [...tree.root.descendants('macro_directive')].map((node) => node.text)
  return definitionsIn(directives)
}

export function definitionsIn(directives: Iterable<string>): MacroDefinitions {
  const definitions = new Map<string, MacroText>()
  for (const directive of directives) {
    const defined = definedMacro(directive)
    if (!defined) continue
    const key = defined.name.toLowerCase()
    const text = describe(directive.slice(defined.at + defined.name.length))
    definitions.set(key, Math.min(text, definitions.get(key) ?? MacroText.value))
  }
  return definitions
}

/** Returns the macro that a directive defines, and where in the directive its name is; null for other directives. */
export function definedMacro(directive: string): { name: string; at: number } | null {
  const [start, name] = DEFINITION.exec(directive) ?? []
  return start && name ? { name, at: start.length - name.length } : null
}

const DEFINITION = /^#(?:define|globaldefine|macro|localmacro|globalmacro)\s*\.\s*(\w+)/i
const VALUE = /^\(\s*(?:-?[\d.]+|'[^'\\]*'|"[^"\\]*"|[a-z_]\w*::\w+)\s*\)$/i
const STRINGS_AND_COMMENTS = /"(?:\\.|[^"\\\n])*("?)|'(?:\\.|[^'\\\n])*('?)|\/\/.*|\/\*[\s\S]*?(\*\/|$)/g

function describe(definition: string): MacroText {
  if (VALUE.test(definition.trim())) return MacroText.value
  const code = definition.replace(STRINGS_AND_COMMENTS, (text, ...closing) =>
    closing.slice(0, 3).includes('') ? text : '',
  )
  // The text of another macro, and a quote mark without its partner, could hold anything.
  if (/#(?!endmacro)\w|["']/i.test(code)) return MacroText.unknown
  const open: string[] = []
  for (const [bracket] of code.matchAll(/[()[\]{}]/g)) {
    if ('([{'.includes(bracket)) open.push(bracket)
    else if (open.pop() !== '([{'[')]}'.indexOf(bracket)]) return MacroText.unknown
  }
  return open.length === 0 ? MacroText.balanced : MacroText.unknown
}
