import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { Worker } from 'node:worker_threads'
import { isMissing } from '@tarn-forge/common/is-missing'
import { isRecord } from '@tarn-forge/common/is-record'
import type { ElementFilter } from '@tarn-forge/metadata-index/rows'
import { builtFile } from '../app-folder'
import { resolveInside } from '../disk/inside'
import { readTextFile } from '../disk/text-file'
import { defaultAotRoot } from '../environment/default-root'
import type { HostContext } from '../host-context'
import { type AotService, createAotService } from './aot-service'
import type { IndexThread } from './index-worker-client'
import { listModelFolders } from './roots'

type Dependencies = Pick<HostContext, 'shell' | 'router' | 'status'> & {
  notifyIndexReady(dbPath: string): void
  startThread?: () => IndexThread
}

/** The metadata index for the pages: what they browse, search and read. */
export function startAotService(host: Dependencies): AotService {
  const startThread = () => new Worker(builtFile('index-worker.mjs'))
  const aot = createAotService({ startThread, ...host })
  const { router } = host

  router.handle('aot:root', aot.getAotRoot)
  router.handle('aot:rootInfo', () => {
    const root = aot.getAotRoot()
    return { root, isDefault: resolve(root) === resolve(defaultAotRoot()) }
  })
  router.handle('aot:listModels', () => listModelFolders(aot.getAotRoot()))
  router.handle('aot:summary', async () => {
    if (!aot.isReady()) return { ready: false, root: aot.getAotRoot(), modelTypes: [], error: aot.failure() }
    return aot.aotIndexRequest('summary')
  })
  router.handle('aot:elements', async (_from, filter) => {
    if (!aot.isReady()) return { ready: false, elements: [] }
    return aot.aotIndexRequest('elements', elementFilter(filter))
  })
  router.handle('aot:readFile', async (_from, relPath) => {
    if (typeof relPath !== 'string' || relPath.includes('..')) throw new Error('invalid path')
    const root = aot.getAotRoot()
    try {
      return await readTextFile(resolveInside(root, relPath))
    } catch (error) {
      if (!isMissing(error)) throw error
      if (!existsSync(root)) throw new Error(`the metadata folder ${root} is not there`, { cause: error })
      // No view shows it any longer either.
      await aot.reindexFiles([relPath])
      throw new Error('the file is gone', { cause: error })
    }
  })
  router.handle('aot:reindex', () => (aot.failure() === undefined ? aot.reindexAot() : aot.tryAgain()))
  router.handle('aot:searchSources', async (_from, query, limit) => {
    if (!aot.isReady()) return { hits: [], partial: true }
    return aot.aotIndexRequest('searchSources', { search: text(query), limit: count(limit) })
  })
  router.handle('aot:searchQuery', async (_from, query, limit) => {
    if (!aot.isReady()) return { hits: [], partial: true }
    return aot.aotIndexRequest('searchQuery', { search: text(query), limit: count(limit) })
  })
  return aot
}

function elementFilter(value: unknown): ElementFilter {
  if (!isRecord(value)) return {}
  const { model, type, search, limit, offset } = value
  return {
    model: text(model),
    type: text(type),
    search: text(search),
    limit: count(limit),
    offset: count(offset),
  }
}

const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
const count = (value: unknown) => (typeof value === 'number' && value >= 0 ? Math.floor(value) : undefined)
