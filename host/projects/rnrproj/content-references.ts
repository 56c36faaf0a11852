import { findXmlElements, readAttr } from './markup'

/** Returns the elements, as "AxClass\\Foo", that the file lists in Visual Studio's own format, which is never edited. */
export function contentReferences(text: string): string[] {
  return findXmlElements(text, 'Content').flatMap(({ startTag }) => {
    const include = readAttr(startTag, 'Include') ?? ''
    return /^Ax\w+\\./.test(include) ? include : []
  })
}
