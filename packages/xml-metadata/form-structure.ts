import { nodesOf } from './metadata-record'
import { isNode, type XmlNode, type XmlValue } from './object-tree'

/** A form's design or one of its controls, as pattern checks and previews see it. */
export interface FormStructureNode {
  /** The type of a control such as "AxFormGridControl", or of the design. */
  typeName: string
  name?: string
  properties: Record<string, string>
  children: FormStructureNode[]
}

/** The design of an AxForm document's tree, or null when there is none. */
export function extractFormStructure(tree: XmlNode): FormStructureNode | null {
  const form = tree.AxForm
  if (!isNode(form)) return null
  const design = isNode(form.Design) ? form.Design : nodesOf(form.Designs, 'AxFormDesign')[0]
  if (!design) return null
  const type = design['@_i:type']
  return {
    typeName: typeof type === 'string' ? type : 'AxFormDesign',
    name: ownText(design.Name) || ownText(form.Name) || 'Design',
    properties: readProperties(design),
    children: readControls(design),
  }
}

function readControls(node: XmlNode): FormStructureNode[] {
  return nodesOf(node.Controls, 'AxFormControl').map((control) => {
    const name = ownText(control.Name)
    const type = ownText(control.Type)
    return {
      typeName: ownText(control['@_i:type']) || (type ? `AxForm${type}Control` : 'AxFormControl'),
      ...(name !== undefined && { name }),
      properties: readProperties(control),
      children: readControls(control),
    }
  })
}

function readProperties(node: XmlNode): Record<string, string> {
  const properties: Record<string, string> = {}
  for (const [key, value] of Object.entries(node)) {
    const text = /^(@_|#text$|__cdata$|Controls$)/.test(key) ? undefined : ownText(value)
    if (text !== undefined) properties[key] = text
  }
  return properties
}

/** The text of an element with or without attributes; undefined when it holds something else. */
function ownText(value: XmlValue | undefined): string | undefined {
  if (!isNode(value)) return typeof value === 'string' ? value : undefined
  return [value.__cdata, value['#text']].find((text) => typeof text === 'string')
}
