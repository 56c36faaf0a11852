import type { CanvasDocument, CanvasNode } from '@tarn-forge/xml-metadata/designer/document'
import { controlTypeWords } from '@tarn-forge/xml-metadata/designer/form/control-types'
import {
  DATA_SOURCE_TYPE,
  FORM_DESIGN_NODE_ID,
  nodeLabel,
  OPAQUE_TYPE,
} from '@tarn-forge/xml-metadata/designer/form/form-nodes'
import { ownText } from '@tarn-forge/xml-metadata/form-structure'
import { isNode } from '@tarn-forge/xml-metadata/object-tree'
import type { DesignerFormState } from '../../host/designer/channels'
import type { Icon } from '../widgets/icon'

/** Whether the node can be moved and deleted. */
export function isEditableNode({ readOnly }: DesignerFormState, { id, origin }: CanvasNode): boolean {
  return !readOnly && origin !== 'extension' && id !== FORM_DESIGN_NODE_ID
}

/** Returns the name of a node for the user. */
export function displayNameOf(node: CanvasNode): string {
  return node.id === FORM_DESIGN_NODE_ID ? 'Design' : nodeLabel(node)
}

/** Returns the type of a control that has no widget, in words. */
export function opaqueTypeOf({ opaque }: CanvasNode): string {
  const { originalType = '', raw = {} } = opaque ?? {}
  const extension = isNode(raw.FormControlExtension) ? ownText(raw.FormControlExtension.Name) : undefined
  return controlTypeWords(extension || originalType) || OPAQUE_TYPE
}

/** Puts the name of the control before a message that doesn't mention it. */
export function nameControl(message: string, node: CanvasNode): string {
  const name = nodeLabel(node)
  return node.id === FORM_DESIGN_NODE_ID || message.includes(`"${name}"`) ? message : `${name}: ${message}`
}

/**
 * Maps lower-case names to node ids; the first node of a name wins. The names come from the wireframe and the
 * pattern checks, which never refer to data sources, and a data source often has the name of its form or grid.
 */
export function nodeIdsByName({ nodes, meta }: CanvasDocument): Map<string, string> {
  const ids = new Map<string, string>()
  for (const node of Object.values(nodes)) {
    const name = nodeLabel(node).toLowerCase()
    if (node.type !== DATA_SOURCE_TYPE && !ids.has(name)) ids.set(name, node.id)
  }
  // Both call the design by the form's name.
  const formName = meta.targetElementName.toLowerCase()
  if (!ids.has(formName)) ids.set(formName, FORM_DESIGN_NODE_ID)
  return ids
}

export function provenanceBadge({ origin, sourceExtension }: CanvasNode): Icon | undefined {
  if (origin === 'customization')
    return { glyph: 'C', className: 'designer-origin text-ok', tooltip: 'Modified in this designer session' }
  if (origin !== 'extension') return undefined
  return extensionBadge(
    sourceExtension
      ? `From extension ${sourceExtension} — read-only here; open the extension to edit it`
      : 'From a form extension — read-only here',
  )
}

export function extensionBadge(tooltip: string): Icon {
  return { glyph: 'E', className: 'designer-origin extension', tooltip }
}
