import type { Builder } from './builder'
import { buildV55Class } from './class-builder'

export interface V55BuilderEntry {
  wizardId: string
  build: Builder
}

/** The builder of each wizard. Refusals list the identifiers in this order. */
export const V55_BUILDERS: readonly V55BuilderEntry[] = [
  { wizardId: 'class', build: buildV55Class },

  // The form, dialog, list page and details builders.

  // The menu item, query, view and privilege builders.

  // The report suite builder.
]
