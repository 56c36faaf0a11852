/*
 * Fixes the order in which the self-test's runners share one window and one metadata root. Every
 * runner is awaited, so no two of them drive the page at once. The scaffold artifacts are noted
 * before anything is generated and handed to the cleanup after the last check.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { SelfTestContext } from './context'
import { cleanupScaffoldFiles, noteScaffoldArtifacts, runRelaunchSelfTest } from './end-steps'
import { runExplorerOpsSelfTest } from './explorer-ops'
import { runFileLifecycleSelfTest } from './file-lifecycle'
import { runCdataSelfTest, runDefinitionSelfTest } from './language'
import { runLayoutSelfTest } from './layout'
import { runEditMenuSelfTest, runFindAndBuildSelfTest } from './menus'
import { runModelMenuSelfTest } from './model-menu'
import { dismissOnboarding } from './onboarding'
import { runProjectAiSelfTest } from './project-ai'
import {
  runAotExtensionFlowSelfTest,
  runProjectExperienceSelfTest,
  runProjectsPaneSelfTest,
  runWizardEnumSelfTest,
} from './projects'
import { runSaveBeforeBuildSelfTest, runSaveSelfTest } from './save'
import { runPackageSelfTest, runScaffoldSelfTest } from './scaffold'
import { runGitLocalSelfTest, runGitRemoteSelfTest } from './source-control'
import { runChatSelfTest, runTerminalSelfTest } from './terminal-chat'

/**
 * This limits the wait but is not a failure: when it runs out, the sequence simply goes on. The
 * timer is created with `ref: false`, so it doesn't keep the process alive once indexing has won
 * the race.
 */
const BACKGROUND_INDEXING_TIMEOUT_MS = 120_000

/** Runs all checks against the main window, one after another. Later runners rely on the state that earlier ones leave. */
export async function runSelfTest(context: SelfTestContext): Promise<void> {
  // Comes first so that neither What's New nor the tour is in the way of the probes that follow.
  await dismissOnboarding(context)

  await runDefinitionSelfTest(context)
  // The scaffold checks query the index worker, which may still be busy.
  await Promise.race([
    context.aot.whenBackgroundIdle(),
    sleep(BACKGROUND_INDEXING_TIMEOUT_MS, undefined, { ref: false }),
  ])
  // Must stay ahead of `runScaffoldSelfTest`, which generates files; the result is what
  // `cleanupScaffoldFiles` gets at the end.
  const artifacts = noteScaffoldArtifacts(context.aot.getAotRoot())

  await runScaffoldSelfTest(context)
  await runSaveSelfTest(context, '_savetest.xpp')
  await runPackageSelfTest(context)
  await runLayoutSelfTest(context)
  await runFindAndBuildSelfTest(context)
  await runProjectExperienceSelfTest(context)
  await runModelMenuSelfTest(context)
  // Generates a class extension too, so it must stay between noting the artifacts and the cleanup.
  await runProjectsPaneSelfTest(context)
  await runAotExtensionFlowSelfTest(context)
  await runWizardEnumSelfTest(context)
  await runTerminalSelfTest(context)
  await runChatSelfTest(context)
  // A build saves every dirty document, so this must run before the checks that leave some.
  await runSaveBeforeBuildSelfTest(context, '_s2-dirty-build.xpp')
  await runEditMenuSelfTest(context)
  await runFileLifecycleSelfTest(context)
  await runCdataSelfTest(context)
  await runGitRemoteSelfTest(context)
  await runGitLocalSelfTest(context)
  await runProjectAiSelfTest()
  await runExplorerOpsSelfTest(context, '_explorertest-selftest')

  await runRelaunchSelfTest(context)
  context.announceIndex()
  await cleanupScaffoldFiles(context.aot, artifacts)
}
