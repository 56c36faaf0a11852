import { type Result, refuse } from '@tarn-forge/common/ipc-result'
import {
  createFormDesignerSession,
  type FormExtensionInput,
} from '@tarn-forge/xml-metadata/designer/form/index'
import { accept } from '@tarn-forge/xml-metadata/designer/result'
import { createDesignerSession } from '@tarn-forge/xml-metadata/designer/structured/structured-session'
import { findXmlError } from '@tarn-forge/xml-metadata/object-tree'
import type { ElementDesigner, ElementLookups } from './element-designer'
import { metaOf } from './element-paths'
import { createFormDesigner } from './form-designer'
import { createRecordingDesigner } from './recording-designer'
import { createStructuredDesigner } from './structured-designer'

export interface ElementSource {
  relPath: string
  text: string
  /** The extensions of a form, in merge order. Only forms have the field. */
  formExtensions?: FormExtensionInput[]
}

/** "form" means that the text is a form, which is opened with `formExtensions`. */
export type OpenResult<T> = Result<{ value: T }, { code?: 'form' }>

/** Opens the text of an element file in the engine for its kind. */
export function openDesigner(lookups: ElementLookups, element: ElementSource): OpenResult<ElementDesigner> {
  const opened = openInEngine(lookups, element)
  // The engines see broken XML only as an element of an unknown type.
  const xmlError = opened.ok ? undefined : findXmlError(element.text)
  return xmlError ? refuse(`cannot parse metadata XML: ${xmlError.message} at ${xmlError.place}`) : opened
}

function openInEngine(
  lookups: ElementLookups,
  { relPath, text, formExtensions }: ElementSource,
): OpenResult<ElementDesigner> {
  const meta = metaOf(relPath)
  if (!formExtensions) {
    const structured = createDesignerSession(text, meta)
    return structured.ok
      ? accept(createRecordingDesigner(createStructuredDesigner(structured.value, lookups)))
      : structured
  }
  const form = createFormDesignerSession(text, meta, { extensions: formExtensions })
  return form.ok ? accept(createRecordingDesigner(createFormDesigner(form.value, lookups))) : form
}
