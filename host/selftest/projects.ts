/*
 * Drives the window through the project dialogs, the projects pane, the extension flow and the
 * enum wizard, and prints verdicts on each. A runner executes probes in the page through
 * `probeRunner` and hands each returned record to a judge. Work that touches the disk runs inside
 * a `withTempFolder` or `withFixturePath` callback, and its record is judged before that callback
 * ends.
 */
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { readTextIfExists } from '../disk/regular-file'
import type { SelfTestContext } from './context'
import { withFixturePath } from './fixture-path'
import {
  judgeExtensionFlow,
  judgeOpenProject,
  judgeProjectEvent,
  judgeProjectsPane,
  judgeProjectWizard,
  judgeWizardCommit,
  judgeWizardEntry,
  SCRATCH_MODEL,
  WIZARD_ENUM_NAME,
  wizardEnumPath,
} from './projects-judges'
import type { ProjectProbes } from './records/projects'
import { probeRunner } from './run-probe'
import { withTempFolder } from './temp-folder'
import { printVerdicts, reportingErrors, skip } from './verdict'
import { pickWizardScratchModel } from './wizard-scratch-model'

/**
 * `router.push` is not awaited, so this pause gives the page time to react to the menu command
 * before the next probe reads it.
 */
const MENU_PAUSE_MS = 400

/**
 * The name is shared with the judges' module, which also supplies the path read back after the
 * commit.
 */
const ENUM_PARAMS = {
  name: WIZARD_ENUM_NAME,
  label: '@SelfTest:WizardStatus',
  elements: [
    { name: 'None' },
    { name: 'Active', label: '@SelfTest:Active' },
    { name: 'Closed', label: '@SelfTest:Closed' },
  ],
}

export function runProjectExperienceSelfTest({ window, router }: SelfTestContext): Promise<void> {
  return reportingErrors('project-experience', async () => {
    const probe = probeRunner<ProjectProbes>(window)
    router.push(window, 'menu:file-new-project')
    await sleep(MENU_PAUSE_MS)
    // Printed before the next probe starts, so a later probe that throws doesn't lose this
    // verdict.
    printVerdicts([judgeProjectWizard(await probe('projectWizardProbe'))])
    printVerdicts([judgeProjectEvent(await probe('projectEventProbe'))])
    router.push(window, 'menu:file-open-project')
    await sleep(MENU_PAUSE_MS)
    printVerdicts([judgeOpenProject(await probe('openProjectProbe'))])
  })
}

/** The class extension that this generates is removed at the end of the sequence. */
export function runProjectsPaneSelfTest({ window }: SelfTestContext): Promise<void> {
  return reportingErrors('projects-pane-v2', () =>
    withTempFolder('panev2', async (folder) => {
      const record = await probeRunner<ProjectProbes>(window)('projectsPaneProbe', folder)
      printVerdicts([judgeProjectsPane(record)])
    }),
  )
}

export function runAotExtensionFlowSelfTest({ window, aot }: SelfTestContext): Promise<void> {
  return reportingErrors('aot-extension-flow', () =>
    withTempFolder('extflow', (folder) =>
      withFixturePath(join(aot.getAotRoot(), SCRATCH_MODEL), async () => {
        const record = await probeRunner<ProjectProbes>(window)('extensionFlowProbe', folder, SCRATCH_MODEL)
        printVerdicts([judgeExtensionFlow(record)])
      }),
    ),
  )
}

export function runWizardEnumSelfTest({ window, aot }: SelfTestContext): Promise<void> {
  return reportingErrors('wizard-enum', async () => {
    const probe = probeRunner<ProjectProbes>(window)
    const entry = await probe('wizardEntryProbe')
    printVerdicts([judgeWizardEntry(entry)])
    // The entry verdict is already printed; without the wizard's IPC no model is picked and no
    // commit is tried.
    if (!entry.ipcReady) return

    const root = aot.getAotRoot()
    const target = await pickWizardScratchModel(root)
    // Having no suitable model on this machine counts as a skip, not as a failure.
    if (!target) {
      printVerdicts([skip('wizard-enum commit leg (no non-Microsoft scratch model under the AOT root)')])
      return
    }
    await withFixturePath(join(root, wizardEnumPath(target)), async (path) => {
      const record = await probe('wizardCommitProbe', { wizardId: 'enum', ...target, params: ENUM_PARAMS })
      // The file is read before the fixture callback ends, so the judge sees what the commit left
      // on disk.
      printVerdicts([judgeWizardCommit(record, target, readTextIfExists(path))])
    })
  })
}
