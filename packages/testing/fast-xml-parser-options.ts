import { listTags } from '@tarn-forge/xml-metadata/object-tree'

/** With these options, fast-xml-parser reads element XML into the same tree as `parseXml`. */
export const FAST_XML_PARSER_OPTIONS = {
  ignoreAttributes: false,
  attributeNamePrefix: '@_',
  textNodeName: '#text',
  cdataPropName: '__cdata',
  parseTagValue: false,
  parseAttributeValue: false,
  trimValues: false,
  htmlEntities: true,
  isArray: (tag: string, path: unknown) => listTags(String(path).split('.', 1)[0]!).has(tag),
}
