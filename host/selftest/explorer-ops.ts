import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { SelfTestContext } from './context'
import { judgeExplorerOps } from './explorer-ops-judges'
import { withFixturePath } from './fixture-path'
import type { ExplorerOpsProbes } from './records/explorer-ops'
import { probeRunner } from './run-probe'
import { removeQuietly } from './temp-folder'
import { printLine, printRecord, printVerdicts, reportingErrors } from './verdict'

const ESCAPE_FILE = 'escape.txt'

/** Creates, renames and deletes a file in a new folder of the metadata root, and watches the tree follow. */
export function runExplorerOpsSelfTest({ window, aot }: SelfTestContext, folderName: string): Promise<void> {
  const root = aot.getAotRoot()
  // A host that wrongly accepts the probe's invalid requests creates these. Existing ones are the user's.
  const strayFiles = [join(dirname(root), ESCAPE_FILE), join(root, 'CON')].filter((path) => !existsSync(path))

  return reportingErrors('explorer-ops', () =>
    withFixturePath(join(root, folderName), async (folder) => {
      try {
        const record = await probeRunner<ExplorerOpsProbes>(window)('explorerOps', folderName, ESCAPE_FILE)
        printRecord('explorer-ops', record)
        printVerdicts(judgeExplorerOps(record))
      } finally {
        for (const path of [folder, ...strayFiles].filter(existsSync)) {
          printLine(`explorer-ops cleanup: removing leftover ${path}`)
          await removeQuietly(path)
        }
      }
    }),
  )
}
