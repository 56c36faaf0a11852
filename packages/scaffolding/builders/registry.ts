import type { Builder } from './builder'
import { buildClass } from './class-builder'
import { buildEdt } from './edt-builder'
import { buildEnum } from './enum-builder'
import { buildForm } from './form-builder'
import { buildDetailsForm, buildDialog, buildListPage } from './form-family-builders'
import { buildMenuItem } from './menu-builder'
import { buildQuery, buildView } from './query-view-builder'
import { buildReportSuite } from './report-builder'
import { buildSecurityPrivilege } from './security-builder'
import { buildTable } from './table-builder'

export interface BuilderEntry {
  wizardId: string
  build: Builder
}

/** The builder of each wizard. Refusals list the identifiers in this order. */
export const BUILDERS: readonly BuilderEntry[] = [
  { wizardId: 'table', build: buildTable },
  { wizardId: 'enum', build: buildEnum },
  { wizardId: 'edt', build: buildEdt },
  { wizardId: 'class', build: buildClass },
  { wizardId: 'form', build: buildForm },
  { wizardId: 'dialog', build: buildDialog },
  { wizardId: 'listPage', build: buildListPage },
  { wizardId: 'details', build: buildDetailsForm },
  { wizardId: 'menu', build: buildMenuItem },
  { wizardId: 'query', build: buildQuery },
  { wizardId: 'view', build: buildView },
  { wizardId: 'security', build: buildSecurityPrivilege },
  { wizardId: 'report', build: buildReportSuite },
]
