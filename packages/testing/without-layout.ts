/** Removes the line breaks and indentation between the elements and attributes of a serialized document. */
export function withoutLayout(xml: string): string {
  return xml.replace(/\r?\n\t*(?=<)/g, '').replace(/\r?\n\t+(?=i:)/g, ' ')
}
