import { optionalString } from '@tarn-forge/common/type-guards'
import type { NameReference } from '../../../host/wizard/channels'
import type { WizardPrefill } from '../../dom/page-events'

/** What every wizard's context starts with. */
export interface BasicsContext {
  model: string
  module: string
  name: string
}

export interface ValidationIssue {
  /** "name" for a field, "fields.0.name" for an input of a row, "autoReport.1" for an entry of a comma list. */
  fieldId?: string
  /** Only errors block Next and Finish. */
  severity: 'error' | 'warning'
  message: string
}

/** An existing element, or field of a table, that an input of the step names. */
export interface FieldReference extends NameReference {
  fieldId: string
  /** The warning if the name can't be looked up because there is no index. */
  uncheckedWarning?: string
}

export interface WizardStep<Context> {
  id: string
  title: string
  /** Updates the defaults, with the functions of `defaults.ts`. Runs before `render` on every entry, also after Back. */
  onEnter?(context: Context): void
  /** Appends the fields to the empty container. They write directly into the context. */
  render(container: HTMLElement, context: Context): void
  validate?(context: Context): ValidationIssue[]
  /** Set for the step that names the new element. The dialog checks its folders and whether the name is free. */
  newElementType?(context: Context): string
  /** The dialog warns about names that the index doesn't know. Blank ones are ignored. */
  references?(context: Context): FieldReference[]
}

/** The context is a mutable record that lives for one run of the dialog. */
export interface WizardDefinition<Context extends BasicsContext = BasicsContext> {
  makeContext(prefill: WizardPrefill): Context
  /** The dialog adds a Summary page after the last step. */
  steps: WizardStep<Context>[]
  /** Returns the builder's parameters. Those that are undefined are not sent. */
  buildParams(context: Context): Record<string, unknown>
}

/** Returns the text as typed, or undefined if it is blank, for an optional parameter. */
export function unlessBlank(text: string): string | undefined {
  return text.trim() ? text : undefined
}

/** Returns a text from the prefill's `params`. */
export function prefillParam({ params }: WizardPrefill, name: string): string | undefined {
  return optionalString(params?.[name])
}

/** Returns the element that the wizard was opened from if it has the given type, else "". */
export function prefillTarget(prefill: WizardPrefill, axType: string): string {
  return (prefill.axType === axType && prefill.targetName) || ''
}
