import { setTimeout as sleep } from 'node:timers/promises'
import type { SelfTestContext } from './context'
import {
  contains,
  judgeCopy,
  judgeCut,
  judgeCutFromButton,
  judgeEditSetup,
  judgeFind,
  judgeFindInFiles,
  judgeFocusMove,
  judgePaste,
  judgeRedo,
  judgeStartBuild,
  judgeUndo,
  judgeUndoFromButton,
  lacks,
} from './menus-judges'
import { pollUntil } from './poll'
import type { Observed } from './probe-types'
import type { EditorState, MenuProbes } from './records/menus'
import { probeRunner } from './run-probe'
import { printLine, printVerdicts, reportingErrors } from './verdict'

/** Checks Find, Find in Files and Start Build. Leaves the find widget open and the Search view in the side bar. */
export function runFindAndBuildSelfTest({ window, router }: SelfTestContext): Promise<void> {
  const probe = probeRunner<MenuProbes>(window)

  async function choose(channel: string) {
    router.push(window, 'menu:command', channel)
    await sleep(400)
  }

  return reportingErrors('uxv4-menus', async () => {
    await choose('menu:edit-find')
    printVerdicts([judgeFind(await probe('editFindProbe'))])

    await choose('menu:edit-find-in-files')
    const search = await pollUntil(
      () => probe('findInFilesProbe'),
      (record) => judgeFindInFiles(record).outcome === 'PASS',
    )
    printVerdicts([judgeFindInFiles(search)])

    await choose('menu:run-start-build')
    printVerdicts([judgeStartBuild(await probe('runBuildProbe'))])
  })
}

/** Checks the Edit menu against the system's clipboard. Leaves an unsaved document in the editor. */
export function runEditMenuSelfTest(context: SelfTestContext): Promise<void> {
  const { window, shell } = context
  return reportingErrors('edit-menu', async () => {
    // The page can use the clipboard only while its window has the focus.
    window.setAlwaysOnTop(true)
    try {
      window.show()
      window.focus()
      await sleep(300)
      printLine(`edit-menu focus state: ${shell.focusedWindow() === window}`)
      await checkEditRows(context)
    } finally {
      window.setAlwaysOnTop(false)
    }
  })
}

async function checkEditRows({ window, router, shell }: SelfTestContext): Promise<void> {
  const probe = probeRunner<MenuProbes>(window)
  const readState = () => probe('editMenuStateProbe')
  const untilClipboardHas = (text: string) => pollUntil(shell.readClipboard, (seen) => seen === text)

  function edit(channel: string, isDone: (state: Observed<EditorState>) => boolean) {
    router.push(window, 'menu:command', channel)
    return pollUntil(readState, isDone)
  }

  printVerdicts([judgeEditSetup(await probe('editMenuSetupProbe'))])

  router.push(window, 'menu:command', 'menu:edit-copy')
  await sleep(600)
  printVerdicts([judgeCopy(await readState(), await untilClipboardHas('beta'))])
  printVerdicts([judgeCut(await edit('menu:edit-cut', lacks('beta')), await untilClipboardHas('beta'))])

  await probe('editMenuPositionProbe')
  printVerdicts([judgePaste(await edit('menu:edit-paste', contains('betagamma')))])
  printVerdicts([judgeUndo(await edit('menu:edit-undo', lacks('betagamma')))])
  printVerdicts([judgeRedo(await edit('menu:edit-redo', contains('betagamma')))])

  // A click in the title bar's menu takes the focus from the editor, and the rows must still act on it.
  const selection = await probe('editMenuSelectAlphaProbe')
  printVerdicts([judgeFocusMove(selection, await probe('editMenuFocusButtonProbe'))])
  const afterCut = await edit('menu:edit-cut', lacks('alpha'))
  printVerdicts([judgeCutFromButton(afterCut, await untilClipboardHas('alpha'))])
  printVerdicts([judgeUndoFromButton(await edit('menu:edit-undo', contains('alpha')))])
}
