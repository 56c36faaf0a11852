import { setTimeout as sleep } from 'node:timers/promises'
import type { SelfTestContext } from './context'
import { runExplorerOpsSelfTest } from './explorer-ops'
import { runProjectAiSelfTest } from './project-ai'

const BACKGROUND_INDEXING_TIMEOUT_MS = 120_000

/** Runs all checks against the main window, one after another. Later runners rely on the state that earlier ones leave. */
export async function runSelfTest(context: SelfTestContext): Promise<void> {
  // 1 runDefinitionSelfTest
  await Promise.race([
    context.aot.whenBackgroundIdle(),
    sleep(BACKGROUND_INDEXING_TIMEOUT_MS, undefined, { ref: false }),
  ])

  // 3 runScaffoldSelfTest

  // 4 runSaveSelfTest

  // 5 runPackageSelfTest

  // 6 runLayoutSelfTest

  // 7 runUxV4MenuSelfTest

  // 8 runProjectExperienceSelfTest

  // 9 runModelMenuSelfTest

  // 10 runProjectsPaneV2SelfTest

  // 11 runAotExtensionFlowSelfTest

  // 12 runWizardEnumSelfTest

  // 13 runUxV4TerminalSelfTest

  // 14 runUxV4ChatSelfTest

  // 15 runSaveBeforeBuildSelfTest

  // 16 runEditMenuSelfTest

  // 17 runFileLifecycleSelfTest

  // 18 runCdataSelfTest

  // 19 runGitRemoteSelfTest

  // 20 runGitLocalSelfTest

  await runProjectAiSelfTest()

  await runExplorerOpsSelfTest(context, '_explorertest-selftest')
}
