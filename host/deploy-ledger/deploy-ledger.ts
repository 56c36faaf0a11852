import { createHash } from 'node:crypto'
import { basename, dirname, join } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isRecord } from '@tarn-forge/common/type-guards'
import { leadsOutside } from '../disk/inside'
import { keepOutOfGit } from '../disk/keep-out-of-git'
import { createStateFile, type StateFile } from '../disk/state-file'
import type { DeployHistoryPage, DeployHistoryQuery, LastDeployAnchor } from './channels'
import { historyPage } from './history-page'
import {
  anchorOf,
  type DeployLedgerEntry,
  type DeployRunRecord,
  ledgerKeyString,
  type ProjectFilter,
  withRun,
} from './ledger-entry'

const DEPLOY_LEDGER_VERSION = 1
const WORKSPACE_STATE_FOLDER = '.tarn-forge'

/** The functions are called at every operation. One that throws counts as returning nothing. */
export interface LedgerResolvers {
  userDataDir: string
  workspaceRoot(): string | null | undefined
  metadataRoot(): string | null | undefined
}

/** The outcomes of past deploys. While the ledger can't be read, its queries throw; a damaged one has no history. */
export interface DeployLedger {
  /** In the workspace, or without one in the data folder. The file may not exist yet. */
  resolveLedgerPath(): string
  /** Returns whether the ledger was written. Never throws. */
  recordDeploy(run: DeployRunRecord): boolean
  lastSuccessfulDeploy(
    envUrl: string,
    configId: string | null,
    model: string,
    filter?: ProjectFilter,
  ): LastDeployAnchor | null
  listDeployHistory(query: DeployHistoryQuery): DeployHistoryPage
}

export function initDeployLedger(resolvers: LedgerResolvers): DeployLedger {
  function resolveLedgerPath() {
    const workspaceRoot = tryResolve(resolvers.workspaceRoot)
    if (workspaceRoot) {
      const folder = join(workspaceRoot, WORKSPACE_STATE_FOLDER)
      const path = join(folder, 'deploy-ledger.json')
      if (!leadsOutside(folder, path)) return path
    }
    const root = tryResolve(resolvers.metadataRoot) || process.env.XPP_AOT_ROOT || 'default'
    const normalized = root.trim().replaceAll('\\', '/').replace(/\/+$/, '').toLowerCase()
    const name = createHash('sha256').update(normalized).digest('hex').slice(0, 16)
    return join(resolvers.userDataDir, 'deploy-ledger', `${name}.json`)
  }

  const readEntries = () => loadLedger(createStateFile(resolveLedgerPath())).entries

  return {
    resolveLedgerPath,
    recordDeploy(run) {
      const path = resolveLedgerPath()
      const file = createStateFile(path)
      try {
        const { entries, isForeign } = loadLedger(file)
        // It may hold the history that a newer version of the application has written.
        if (isForeign) file.copyAside()
        const key = ledgerKeyString(run)
        entries.set(key, withRun(entries.get(key), run))
        file.writeSync({ version: DEPLOY_LEDGER_VERSION, entries: Object.fromEntries(entries) })
      } catch {
        return false
      }
      const folder = dirname(path)
      if (basename(folder) === WORKSPACE_STATE_FOLDER) keepOutOfGit(folder)
      return true
    },
    lastSuccessfulDeploy(envUrl, configId, model, filter) {
      const entry = readEntries().get(ledgerKeyString({ envUrl, configId, model }))
      return entry ? anchorOf(entry, filter) : null
    },
    listDeployHistory: (query) => historyPage([...readEntries().values()], query),
  }
}

/** `isForeign` means valid JSON of another version or shape. */
function loadLedger(file: StateFile) {
  const entries = new Map<string, DeployLedgerEntry>()
  const content = file.read()
  if (content.kind === 'unreadable')
    throw new Error(`the ledger can't be read: ${messageOf(content.error)}`, { cause: content.error })
  if (content.kind !== 'loaded') return { entries, isForeign: false }
  const { value } = content
  if (!isRecord(value) || value.version !== DEPLOY_LEDGER_VERSION || !isRecord(value.entries))
    return { entries, isForeign: true }
  for (const [key, entry] of Object.entries(value.entries)) if (isEntry(entry)) entries.set(key, entry)
  return { entries, isForeign: false }
}

function isEntry(value: unknown): value is DeployLedgerEntry {
  return (
    isRecord(value) &&
    typeof value.envUrl === 'string' &&
    typeof value.model === 'string' &&
    Array.isArray(value.history)
  )
}

function tryResolve(resolver: () => string | null | undefined) {
  try {
    return resolver()
  } catch {
    return undefined
  }
}
