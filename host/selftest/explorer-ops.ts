import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { SelfTestContext } from './context'
import { judgeExplorerOps } from './explorer-ops-judges'
import type { ExplorerOpsProbes } from './records/explorer-ops'
import { probeRunner } from './run-probe'
import { printLine, printRecord, printVerdicts, reportingErrors } from './verdict'

const ESCAPE_FILE = 'escape.txt'

/** Creates, renames and deletes a file in a new folder of the metadata root, and watches the tree follow. */
export async function runExplorerOpsSelfTest(
  { window, aot }: SelfTestContext,
  folderName: string,
): Promise<void> {
  const root = aot.getAotRoot()
  // A host that wrongly accepts the probe's invalid requests creates these. Existing ones are the user's.
  const strayFiles = [join(dirname(root), ESCAPE_FILE), join(root, 'CON')].filter((path) => !existsSync(path))

  await reportingErrors('explorer-ops', async () => {
    const record = await probeRunner<ExplorerOpsProbes>(window)('explorerOps', folderName, ESCAPE_FILE)
    printRecord('explorer-ops', record)
    printVerdicts(judgeExplorerOps(record))
  })

  for (const path of [join(root, folderName), ...strayFiles]) {
    if (!existsSync(path)) continue
    printLine(`explorer-ops cleanup: removing leftover ${path}`)
    await rm(path, { recursive: true, force: true }).catch(() => {
      // The line above names the leftover, and the sequence must continue.
    })
  }
}
