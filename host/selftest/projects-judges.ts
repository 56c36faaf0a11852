/*
 * Turns the records of the project and wizard probes into verdicts. Any field of a record may be
 * missing, so the conditions are written to fail on undefined rather than to throw. Failure
 * messages mostly carry the record itself, which makes them readable without another run. The
 * wizard commit is also compared with the file on disk, which the caller reads and passes in.
 */
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { Observed } from './probe-types'
import type {
  ExtensionFlowRecord,
  OpenProjectRecord,
  ProjectEventRecord,
  ProjectsPaneRecord,
  ProjectWizardRecord,
  WithPartial,
  WizardCommitRecord,
  WizardEntryRecord,
} from './records/projects'
import { check, fail, type Verdict } from './verdict'

export const SCRATCH_MODEL = 'SelftestExt'
export const WIZARD_ENUM_NAME = 'SelfTestWizardStatus'

export interface WizardTarget {
  model: string
  module: string
}

/** The enum's file, relative to the metadata root, in the form that the wizard service reports. */
export const wizardEnumPath = ({ model, module }: WizardTarget) =>
  join(model, module, 'AxEnum', `${WIZARD_ENUM_NAME}.xml`)

export function judgeProjectWizard(record: Observed<ProjectWizardRecord>): Verdict {
  const { opened, hasName, hasModel, hasLocation, hasBrowse, hasSeedAi, dismissed } = record
  return check(
    opened && hasName && hasModel && hasLocation && hasBrowse && hasSeedAi && dismissed,
    'menu:file-new-project opens the New F&O Project wizard (name/model/location/AI seed), Cancel dismisses',
    `menu:file-new-project wizard (${JSON.stringify(record)})`,
  )
}

export function judgeProjectEvent(record: Observed<ProjectEventRecord>): Verdict {
  return check(
    record.opened && record.dismissed,
    'xpp:project-new window event opens the same wizard (handler-pair convergence)',
    `xpp:project-new event (${JSON.stringify(record)})`,
  )
}

export function judgeOpenProject(record: Observed<OpenProjectRecord>): Verdict {
  // Compared with `false` explicitly, because negating the value would let a record without this
  // field pass.
  return check(
    record.overlayOpen === false,
    'menu:file-open-project routes to the open dialog (selftest-cancel — no wizard, no crash)',
    `menu:file-open-project (${JSON.stringify(record)})`,
  )
}

export function judgeProjectsPane(record: Observed<ProjectsPaneRecord>): Verdict {
  if (record.error !== undefined) return fail(`projects-pane-v2 (${record.error})`)
  const { menuItems, folderMenuItems, typeGroups } = record
  // The grouping modes must match in order, whereas the menus may contain further items. Group
  // titles are matched by prefix because a count follows, as in `Class (1)`.
  return check(
    record.classIcon &&
      record.tableIcon &&
      record.aiNode &&
      isDeepStrictEqual(record.groupingModes, ['folder', 'type', 'location', 'kind']) &&
      includesAll(menuItems, ['Open', 'Open to the Side', 'Copy AOT Name', 'Copy Path']) &&
      hasPrefixed(menuItems, 'Remove from Project') &&
      record.folderNode &&
      includesAll(folderMenuItems, ['Rename Folder…', 'Delete Folder']) &&
      hasPrefixed(typeGroups, 'Class (') &&
      hasPrefixed(typeGroups, 'Table (') &&
      record.persistedGrouping === 'type' &&
      record.hookAdded,
    'projects-pane-v2 (per-type icons, full context menus, grouping regroups + persists via uiState, scaffold->addElement round trip)',
    `projects-pane-v2 (${JSON.stringify(record)})`,
  )
}

export function judgeExtensionFlow(record: Observed<WithPartial<ExtensionFlowRecord>>): Verdict {
  // The probe got only part of the way, so the message adds the fields that it had gathered before
  // the error.
  if (record.error !== undefined)
    return fail(`aot-extension-flow (${record.error}) ${JSON.stringify(record.partial ?? {})}`)
  // Exactly one reference is expected after the suggestion is accepted: an empty list means that
  // it was not added, and a second entry that the model has more than it needs.
  const { anchor, refsAfter } = record
  return check(
    record.rowPresent &&
      anchor?.source === 'project' &&
      anchor.activeModel === SCRATCH_MODEL &&
      record.cardShown &&
      record.cardText?.includes('Model reference required') &&
      Array.isArray(refsAfter) &&
      refsAfter.length === 1 &&
      // The scaffold check's extension of the same table is still indexed and open. The new one therefore has a
      // numbered name, and only its folder distinguishes its document.
      hasPrefixed(record.projectElements, 'SalesTable.Extension') &&
      record.openUris?.some((uri) => uri.includes(`/${SCRATCH_MODEL}/`)),
    'aot-extension-flow (context row, suggestion card, accept → addReference → generate → addElement → open)',
    `aot-extension-flow (${JSON.stringify(record)})`,
  )
}

export function judgeWizardEntry({ ipcReady, uiOpened }: Observed<WizardEntryRecord>): Verdict {
  // Reported separately, so that a missing bridge is not mistaken for a dialog that failed to
  // open.
  if (!ipcReady) return fail('wizard-enum (no wizard bridge)')
  return check(
    uiOpened,
    'wizard-enum entry — xpp:new-object kind:wizard opened the shell',
    'wizard-enum (the dialog did not open)',
  )
}

/** `textOnDisk` is the text of the enum's file after the commits, or null if there is no such file. */
export function judgeWizardCommit(
  { preview, commit, recommit }: Observed<WizardCommitRecord>,
  target: WizardTarget,
  textOnDisk: string | null,
): Verdict {
  // A preview with no file or with several leaves this undefined, which makes `previewOk` false
  // and with it `bytesOk`.
  const file = preview?.ok && preview.files.length === 1 ? preview.files[0] : undefined
  const previewOk =
    file?.relPath === wizardEnumPath(target) &&
    file.xml.includes('<AxEnum') &&
    file.xml.includes(`<Name>${WIZARD_ENUM_NAME}</Name>`)
  const commitOk = commit?.ok === true && textOnDisk !== null
  // The whole texts must be equal, so even one added line break at the end of the file fails.
  // `previewOk` comes first because it guarantees that `file` is defined.
  const bytesOk = previewOk && commitOk && textOnDisk === file.xml
  // The second commit has to be refused because the file exists by then. A missing result is not a
  // refusal and fails too.
  const guardOk = recommit?.ok === false
  // Takes the first refusal of the two: a good preview and a commit refused with `read-only` give
  // `read-only`. The second commit is left out, since its refusal is the expected result.
  const reason = [preview, commit].find((result) => result?.ok === false)?.reason ?? 'none'
  return check(
    bytesOk && guardOk,
    `wizard-enum preview->commit into ${target.model}/${target.module} (preview bytes == commit bytes, wx re-commit refused)`,
    `wizard-enum (previewOk=${previewOk} commitOk=${commitOk} bytesOk=${bytesOk} guardOk=${guardOk} reason=${reason})`,
  )
}

/**
 * Needs exact texts, in any order and with others between them. If the list is missing, each
 * lookup gives undefined and the check fails.
 */
function includesAll(texts: string[] | undefined, expected: string[]) {
  return expected.every((text) => texts?.includes(text))
}

/**
 * Gives undefined for a missing list, which the judges treat like false.
 */
function hasPrefixed(texts: string[] | undefined, prefix: string) {
  return texts?.some((text) => text.startsWith(prefix))
}
