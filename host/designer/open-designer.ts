import { refuse } from '@tarn-forge/common/ipc-result'
import { createFormDesignerSession } from '@tarn-forge/xml-metadata/designer/form/index'
import { accept, type DesignerResult } from '@tarn-forge/xml-metadata/designer/result'
import { createDesignerSession } from '@tarn-forge/xml-metadata/designer/structured/structured-session'
import { findXmlError } from '@tarn-forge/xml-metadata/object-tree'
import type { ElementDesigner } from './element-designer'
import { isFormDesignerPath, isFormExtensionPath, metaOf } from './element-paths'
import { createFormDesigner } from './form-designer'
import { findEdt, findMenuItemTypes, type MetadataAccess, readExtensions } from './related-elements'
import { createStructuredDesigner } from './structured-designer'

/** Opens the text of an element file in the engine for its kind. */
export async function openDesigner(
  access: MetadataAccess,
  relPath: string,
  text: string,
): Promise<DesignerResult<ElementDesigner>> {
  const opened = await openInEngine(access, relPath, text)
  // The engines see broken XML only as an element of an unknown type.
  const xmlError = opened.ok ? undefined : findXmlError(text)
  return xmlError ? refuse(`cannot parse metadata XML: ${xmlError.message} at ${xmlError.place}`) : opened
}

async function openInEngine(
  access: MetadataAccess,
  relPath: string,
  text: string,
): Promise<DesignerResult<ElementDesigner>> {
  const meta = metaOf(relPath)
  if (!isFormDesignerPath(relPath)) {
    const structured = createDesignerSession(text, meta)
    if (structured.ok)
      return accept(createStructuredDesigner(structured.value, (name) => findEdt(access, name)))
    if (structured.code !== 'form') return structured
  }
  const extensions = isFormExtensionPath(relPath)
    ? []
    : await readExtensions(access, 'AxFormExtension', meta.targetElementName)
  const form = createFormDesignerSession(text, meta, { extensions })
  return form.ok ? accept(createFormDesigner(form.value, (name) => findMenuItemTypes(access, name))) : form
}
