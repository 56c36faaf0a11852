// Converts between an AxForm's parsed XML and its control tree. Neither direction modifies its input, and the
// results share unchanged values with it.
import { controlTypeName, designOf, ownText } from '../../form-structure'
import { nodesOf } from '../../metadata-record'
import { isNode, type XmlNode, type XmlValue } from '../../object-tree'
import { toArray } from '../designer-values'
import { DATA_SOURCES_KEY } from '../document'
import { orderDesignPropertyMap } from './form-order'

/** A control, a data source or the design. */
export interface FormControlContract {
  /** The `i:type` of a control, such as "AxFormGroupControl". */
  typeName: string
  name?: string
  /** The element's attributes and children, except for its child controls. */
  properties: XmlNode
  children: FormControlContract[]
}

export interface FormDesignContract extends FormControlContract {
  dataSources: FormControlContract[]
}

/** Older files hold a list of designs. */
export type DesignContainer = 'Design' | 'Designs'

/** Returns null unless the document is a form with a design. */
export function axFormRawToControlTree({
  AxForm: form,
}: XmlNode): { tree: FormDesignContract; designContainer: DesignContainer } | null {
  if (!isNode(form)) return null
  const design = designOf(form)
  if (!design) return null
  const tree = {
    ...rawControlToContract(design),
    typeName: ownText(design['@_i:type']) ?? 'AxFormDesign',
    name: ownText(form.Name),
    dataSources: readDataSources(form),
  }
  return { tree, designContainer: design === form.Design ? 'Design' : 'Designs' }
}

export function rawControlToContract(control: XmlNode): FormControlContract {
  const children = nodesOf(control.Controls, 'AxFormControl').map(rawControlToContract)
  const properties =
    children.length > 0 ? { ...control, Controls: withItems(control.Controls, 'AxFormControl', []) } : control
  return { typeName: controlTypeName(control), name: ownText(control.Name), properties, children }
}

/** Reads the data sources of a form or a form extension. */
export function readDataSources(form: XmlNode): FormControlContract[] {
  return nodesOf(form[DATA_SOURCES_KEY], 'AxFormDataSource').map((properties) => ({
    typeName: 'AxFormDataSource',
    name: ownText(properties.Name),
    properties,
    children: [],
  }))
}

/** The children aren't sorted, because `emitDocument` places each new one and leaves the stored ones where they are. */
function contractControlToRaw({ properties, children }: FormControlContract): XmlNode {
  if (children.length === 0) return properties
  return {
    ...properties,
    Controls: withItems(properties.Controls, 'AxFormControl', children.map(contractControlToRaw)),
  }
}

/** Returns the document with the tree's design and data sources in place of the stored ones. */
export function stitchFormTree(
  tree: FormDesignContract,
  document: XmlNode,
  container: DesignContainer,
): XmlNode {
  if (!isNode(document.AxForm)) return document
  const form = { ...document.AxForm }
  // A new `Controls` element has to leave the form's default namespace, like every child of the design.
  const properties =
    tree.children.length > 0 ? { Controls: { '@_xmlns': '' }, ...tree.properties } : tree.properties
  const design = orderDesignPropertyMap(contractControlToRaw({ ...tree, properties }))
  if (container === 'Design') form.Design = design
  else if (isNode(form.Designs)) {
    const designs = toArray(form.Designs.AxFormDesign)
    form.Designs = withItems(form.Designs, 'AxFormDesign', designs.with(designs.findIndex(isNode), design))
  }
  if (tree.dataSources.length > 0 || readDataSources(form).length > 0) {
    const dataSources = tree.dataSources.map((dataSource) => dataSource.properties)
    form[DATA_SOURCES_KEY] = withItems(form[DATA_SOURCES_KEY], 'AxFormDataSource', dataSources)
  }
  return { ...document, AxForm: form }
}

/** Returns a list element with other items. It keeps its attributes, and is an empty element if nothing is left. */
function withItems(list: XmlValue | undefined, tag: string, items: XmlValue[]): XmlValue {
  const { [tag]: _stored, ...rest } = isNode(list) ? list : {}
  if (items.length > 0) return { ...rest, [tag]: items }
  return Object.keys(rest).length > 0 ? rest : ''
}
