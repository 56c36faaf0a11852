import { sameName } from './model-rules'
import { findStrayText } from './stray-text'

/** The root element's start tag is within this many characters of the start of the file. */
export const XML_HEAD_LENGTH = 4096

/** Whether the XML is that of a class, which has its X++ in CDATA sections. The head of the text is enough. */
export function isAxClassXml(text: string): boolean {
  return /<AxClass(Extension)?[\s>]/.test(text.slice(0, XML_HEAD_LENGTH))
}

/**
 * Returns where the code of a new class is continued: behind the opening brace of its last method, or else of the class.
 * Returns null for other elements.
 */
export function findCodeStart(xml: string): number | null {
  const brace = isAxClassXml(xml) ? xml.indexOf('{', xml.lastIndexOf('<![CDATA[')) : -1
  return brace === -1 ? null : brace + 1
}

/** Returns where the code of a method declares its name, or null if the element has no such method. */
export function findMethodDeclaration(xml: string, name: string): number | null {
  for (const { 0: head, 1: found, index } of xml.matchAll(/<Method(?:\s[^<>]*)?>\s*<Name>([^<]*)<\/Name>/g)) {
    if (!sameName(found!, name)) continue
    const start = index + head.length
    const code = xml.slice(start, xml.indexOf('</Method>', start))
    for (const word of code.matchAll(/\/\*.*?(?:\*\/|$)|\/\/[^\n]*|\w+(?=\s*\()/gs))
      if (sameName(word[0], name)) return start + word.index
  }
  return null
}

/** "]]>" ends a section, so code that contains it is split into two. A section without an end has no code here. */
const CODE_SECTION = /<(Declaration|Source)>\s*<!\[CDATA\[(?:(.*?)\]\]>(?!<!\[CDATA\[)|.*)/gs

/**
 * Returns the code in which an element may have methods that need a `<Method>` of their own, or null. It is cheap to
 * call.
 */
export function codeWithExtraMethods(xml: string): string | null {
  const sections = Array.from(xml.matchAll(CODE_SECTION), ([, tag, code = '']) => {
    const mayHaveMethods =
      tag === 'Declaration' || isClassDeclaration(code) ? hasMethodInClass : hasCodeAfterMethod
    return mayHaveMethods(code) ? code : ''
  })
  const stray = findStrayText(xml).map(({ kind, start, end }) =>
    kind === 'text' ? xml.slice(start, end) : '',
  )
  return [...sections, ...stray.filter((text) => text.includes('('))].join('') || null
}

/** Forms keep the declaration of their class among the methods. Comments and attributes can come before it. */
export function isClassDeclaration(code: string): boolean {
  return /^\s*(?:(?:\/\/[^\n]*\n|\/\*(?:[^*]|\*(?!\/))*\*\/|\[[^\]]*\])\s*)*(?:\w+\s+)*class\s+\w/.test(code)
}

export function hasMethodInClass(code: string): boolean {
  const body = code.indexOf('{')
  return body !== -1 && code.includes('(', body)
}

/** Comments and strings in X++. Each alternative also matches without its end, so that no text is read again. */
export const COMMENTS_AND_STRINGS =
  /\/\*[\s\S]*?(?:\*\/|$)|\/\/.*|@"[^"]*"?|@'[^']*'?|"(?:\\.|[^"\\\n])*"?|'(?:\\.|[^'\\\n])*'?/g

const BRACES_AND_SEMICOLONS = new RegExp(`${COMMENTS_AND_STRINGS.source}|[{};]`, 'g')

/**
 * Whether text follows the end of the first method: its closing brace, or its semicolon if it is abstract. Saves parsing
 * most of the other methods.
 */
export function hasCodeAfterMethod(code: string): boolean {
  let depth = 0
  for (const { 0: token, index } of code.matchAll(BRACES_AND_SEMICOLONS)) {
    if (token === '{') depth++
    else if (token === '}') depth--
    if ((token === '}' || token === ';') && depth <= 0) return code.slice(index + 1).trim() !== ''
  }
  return false
}
