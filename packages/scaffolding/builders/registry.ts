import type { Builder } from './builder'
import { buildV55Class } from './class-builder'
import { buildV55Edt } from './edt-builder'
import { buildV55Enum } from './enum-builder'
import { buildV55Form } from './form-builder'
import { buildV55Details, buildV55Dialog, buildV55ListPage } from './form-family-builders'
import { buildV55MenuItem } from './menu-builder'
import { buildV55Query, buildV55View } from './query-view-builder'
import { buildV55ReportSuite } from './report-builder'
import { buildV55SecurityPrivilege } from './security-builder'
import { buildV55Table } from './table-builder'

export interface V55BuilderEntry {
  wizardId: string
  build: Builder
}

/** The builder of each wizard. Refusals list the identifiers in this order. */
export const V55_BUILDERS: readonly V55BuilderEntry[] = [
  { wizardId: 'table', build: buildV55Table },
  { wizardId: 'enum', build: buildV55Enum },
  { wizardId: 'edt', build: buildV55Edt },
  { wizardId: 'class', build: buildV55Class },
  { wizardId: 'form', build: buildV55Form },
  { wizardId: 'dialog', build: buildV55Dialog },
  { wizardId: 'listPage', build: buildV55ListPage },
  { wizardId: 'details', build: buildV55Details },
  { wizardId: 'menu', build: buildV55MenuItem },
  { wizardId: 'query', build: buildV55Query },
  { wizardId: 'view', build: buildV55View },
  { wizardId: 'security', build: buildV55SecurityPrivilege },
  { wizardId: 'report', build: buildV55ReportSuite },
]
