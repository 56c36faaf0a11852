/** The root element's start tag is within this many characters of the start of the file. */
export const XML_HEAD_LENGTH = 4096

/** Whether the XML is that of a class, which has its X++ in CDATA sections. The head of the text is enough. */
export function isAxClassXml(text: string): boolean {
  return /<AxClass(Extension)?[\s>]/.test(text.slice(0, XML_HEAD_LENGTH))
}

/** Returns the code of an element's `<Declaration>` if it may contain methods, else null. It is cheap to call. */
export function declarationWithMethods(xml: string): string | null {
  const [, code] = /<Declaration>\s*<!\[CDATA\[(.*?)\]\]>\s*<\/Declaration>/s.exec(xml) ?? []
  return code && /\{.*\(/s.test(code) ? code : null
}
