import { accept, type DesignerResult } from '@tarn-forge/xml-metadata/designer/result'
import { createDesignerSession } from '@tarn-forge/xml-metadata/designer/structured/structured-session'
import type { ElementDesigner } from './element-designer'
import { metaOf } from './element-paths'
import { findEdt, type MetadataAccess } from './related-elements'
import { createStructuredDesigner } from './structured-designer'

/** Opens the text of an element file in the engine for its kind. */
export async function openDesigner(
  access: MetadataAccess,
  relPath: string,
  text: string,
): Promise<DesignerResult<ElementDesigner>> {
  const opened = createDesignerSession(text, metaOf(relPath))
  return opened.ok ? accept(createStructuredDesigner(opened.value, (name) => findEdt(access, name))) : opened
}
