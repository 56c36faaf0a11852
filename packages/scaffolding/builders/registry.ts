import type { WizardId } from '@tarn-forge/common/wizards'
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

/** The builder of each wizard. */
export const BUILDERS: Readonly<Record<WizardId, Builder>> = {
  table: buildTable,
  enum: buildEnum,
  edt: buildEdt,
  class: buildClass,
  form: buildForm,
  dialog: buildDialog,
  listPage: buildListPage,
  details: buildDetailsForm,
  menu: buildMenuItem,
  query: buildQuery,
  view: buildView,
  security: buildSecurityPrivilege,
  report: buildReportSuite,
}
