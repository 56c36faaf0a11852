import { refuse } from '@tarn-forge/common/ipc-result'
import { truncate } from '@tarn-forge/common/truncate'
import { runPowerShell, splitList } from '@tarn-forge/process-runner'
import type { ProjectSyncScope, SyncProcessResult } from './sync-types'

export const FULL_SYNC_COMMAND = 'Invoke-D365DbSync'
export const SYNC_CANCELLED = 'database sync cancelled'

/**
 * A sentence ends at its punctuation or where the next warning begins: "WARNING: [09:15:04][Invoke-Process] ". The first
 * word is in the language of Windows, such as "WARNUNG:" or "AVERTISSEMENT :".
 */
const SENTENCE_BORDER = /(?<=[.!?]) |(?:WARNING: |(?<!\p{Lu})\p{Lu}+ ?: (?=\[))(?:\[[^\][]*\] ?)*/u
/** The cmdlets report a failure only with a warning, and PowerShell still exits 0. */
const FAILURE = /Stopping because.*|^.*path wasn't found.*/
const MAX_REASON_LENGTH = 500

/** Returns several commands if the names are too long for one command line, also for that of the sync engine. */
export function buildPartialSyncCommands({ tables, views, tableExtensions }: ProjectSyncScope): string[] {
  const names = [
    ...[...tables, ...views].map((name) => ({ list: 'SyncList', value: quote(name) })),
    ...tableExtensions.map((name) => ({ list: 'SyncExtensionsList', value: quote(name) })),
  ]
  return splitList(names, ({ value }) => value).map((command) =>
    [
      'Invoke-D365DbSyncPartial -SyncMode PartialList',
      ...['SyncList', 'SyncExtensionsList'].flatMap((list) =>
        listParameter(
          list,
          command.filter((name) => name.list === list).map(({ value }) => value),
        ),
      ),
    ].join(' '),
  )
}

/** Runs one sync cmdlet. There is no time limit; aborting kills PowerShell and the sync engine. */
export async function spawnSyncCommand(
  command: string,
  onOutput: (text: string) => void,
  signal: AbortSignal,
): Promise<SyncProcessResult> {
  const run = await runPowerShell(command, { signal, onOutput: (text) => onOutput(text) })
  if (run.outcome === 'cancelled') return refuse(SYNC_CANCELLED)
  if (run.outcome === 'not-started') return refuse(run.reason)
  const failure = findFailure(run.stdout) ?? findFailure(run.stderr)
  if (failure) return refuse(failure)
  return run.exitCode === 0 ? { ok: true } : refuse(`exit code ${run.exitCode}`)
}

/** PowerShell refuses a parameter without a value, so an empty list is left out. */
function listParameter(name: string, values: string[]): string[] {
  return values.length > 0 ? [`-${name} ${values.join(',')}`] : []
}

/** PowerShell also ends a single-quoted string at each of the four typographic single quotes. */
function quote(text: string): string {
  return `'${text.replace(/['\u2018-\u201B]/g, '$&$&')}'`
}

function findFailure(output: string): string | undefined {
  // PowerShell wraps warnings at the console width.
  for (const sentence of output.replace(/\s+/g, ' ').split(SENTENCE_BORDER)) {
    const failure = FAILURE.exec(sentence)
    if (failure) return truncate(failure[0].trim(), MAX_REASON_LENGTH)
  }
  return undefined
}
