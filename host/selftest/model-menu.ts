/*
 * Drives the Model menu from the host and prints a verdict for each stage: the native menu, its
 * title bar counterpart, channels pushed through the router, and a click on a title bar entry. The
 * title bar stage also installs the page's event counters, so it must come before the two stages
 * that read them.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { SelfTestContext } from './context'
import {
  judgeModelClick,
  judgeModelRouting,
  judgeNativeModelMenu,
  judgeTitleBarModelMenu,
  MODEL_EVENTS,
} from './model-menu-judges'
import { pollUntil } from './poll'
import type { EventCounts, ModelMenuProbes } from './records/model-menu'
import { probeRunner } from './run-probe'
import { printVerdicts, reportingErrors, type Verdict } from './verdict'

/** Checks the Model menu in both menu bars. The dialogs that its rows open stay open. */
export function runModelMenuSelfTest({ window, router, shell }: SelfTestContext): Promise<void> {
  return reportingErrors('model-menu', async () => {
    const probe = probeRunner<ModelMenuProbes>(window)
    async function judgeCounts(judge: (counts: EventCounts | null) => Verdict) {
      await sleep(400)
      const read = async () => judge((await probe('modelMenuCounts')).counts ?? null)
      return pollUntil(read, ({ outcome }) => outcome === 'PASS')
    }

    printVerdicts([judgeNativeModelMenu(shell.installedMenu())])
    printVerdicts([judgeTitleBarModelMenu(await probe('modelMenuTitleBar', Object.values(MODEL_EVENTS)))])

    for (const channel of Object.keys(MODEL_EVENTS)) router.push(window, 'menu:command', channel)
    printVerdicts([await judgeCounts(judgeModelRouting)])

    // The counters are not reset after the routing check, so the click is judged on totals counted
    // since the title bar check.
    const click = await probe('modelMenuClick', 'Create Model…')
    printVerdicts([await judgeCounts((counts) => judgeModelClick(click, counts))])
  })
}
