/** Removes the line breaks and indentation between the elements and attributes of a serialized document. */
export function withoutLayout(xml: string): string {
  return xml.replace(/\n\t*(?=<)/g, '').replace(/\n\t+(?=i:)/g, ' ')
}
