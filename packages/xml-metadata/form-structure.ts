import { nodesOf } from './metadata-record'
import { isChildTag, isNode, textOf, type XmlNode, type XmlValue } from './object-tree'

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
  const design = designOf(form)
  if (!design) return null
  const type = design['@_i:type']
  return {
    typeName: typeof type === 'string' ? type : 'AxFormDesign',
    name: ownText(design.Name) || ownText(form.Name) || 'Design',
    properties: readProperties(design),
    children: readControls(design),
  }
}

/** Older files hold a list of designs, of which the first counts. */
export function designOf(form: XmlNode): XmlNode | undefined {
  return isNode(form.Design) ? form.Design : nodesOf(form.Designs, 'AxFormDesign')[0]
}

/** A control's `i:type`, which older files leave to `Type`. Extension controls have neither. */
export function controlTypeName(control: XmlNode): string {
  return ownText(control['@_i:type']) || `AxForm${ownText(control.Type) ?? ''}Control`
}

/** Extension controls are stored without a type, but pattern checks and the designer know some by a type name. */
export function structureTypeName(typeName: string, { FormControlExtension: extension }: XmlNode): string {
  if (typeName !== 'AxFormControl' || !isNode(extension)) return typeName
  return EXTENSION_TYPE_NAMES.get(ownText(extension.Name) ?? '') ?? typeName
}

const EXTENSION_TYPE_NAMES = new Map([
  ['QuickFilterControl', 'AxFormQuickFilterControl'],
  ['FormPartControl', 'AxFormPartControl'],
])

export function displayNameOf({ name, typeName }: FormStructureNode): string {
  return name ?? typeName
}

function readControls(node: XmlNode): FormStructureNode[] {
  return nodesOf(node.Controls, 'AxFormControl').map((control) => {
    const name = ownText(control.Name)
    return {
      typeName: structureTypeName(controlTypeName(control), control),
      ...(name !== undefined && { name }),
      properties: readProperties(control),
      children: readControls(control),
    }
  })
}

/** The texts of an element's simple children. */
export function readProperties(node: XmlNode): Record<string, string> {
  const properties: Record<string, string> = {}
  for (const key in node) {
    const text = isChildTag(key) && key !== 'Controls' ? ownText(node[key]) : undefined
    if (text !== undefined) properties[key] = text
  }
  return properties
}

/** The text of an element with or without attributes; undefined when it holds something else. */
export function ownText(value: XmlValue | undefined): string | undefined {
  const hasText = isNode(value) ? '__cdata' in value || '#text' in value : typeof value === 'string'
  return hasText ? textOf(value) : undefined
}
