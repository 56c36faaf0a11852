/*
 * Connects the metadata index to the pages: it creates the index service, stops it when the
 * application quits and answers the `aot:` channels. Most handlers that query the index check
 * first whether it is ready and otherwise return an empty result, so a page can ask at any time.
 * Listing the models and reading a file use the disk under the current root instead. What a page
 * sends has an unknown type and is narrowed before it reaches the index.
 */
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { isMissing } from '@tarn-forge/common/is-missing'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import type { ElementFilter, NameQuery } from '@tarn-forge/metadata-index/rows'
import { builtFile } from '../app-folder'
import { optionalCount } from '../bridge/arguments'
import { resolveInside } from '../disk/inside'
import { readTextFile } from '../disk/text-file'
import { defaultAotRoot } from '../environment/default-root'
import type { HostContext } from '../host-context'
import type { WorkerThread } from '../workers/worker-client'
import { type AotService, type AotServiceDeps, createAotService } from './aot-service'
import { startIndexThread } from './index-thread'
import { listModelFolders } from './roots'

interface Dependencies extends Pick<AotServiceDeps, 'notifyIndexReady' | 'noteDeleted'> {
  /**
   * Lets a caller put something else in place of the worker thread. Without it, the built worker
   * is started.
   */
  startThread?: () => WorkerThread
}

/** The metadata index for the pages: what they browse, search and read. */
export function startAotService(
  { shell, router, status, openContext }: Pick<HostContext, 'shell' | 'router' | 'status' | 'openContext'>,
  { startThread = () => startIndexThread(builtFile('index-worker.mjs')), ...deps }: Dependencies,
): AotService {
  const aot = createAotService({ shell, router, status, openContext, startThread, ...deps })
  // Nothing waits for this promise, so a failure to stop has to be reported here or it would be
  // lost.
  shell.onWillQuit(() => void aot.stop().catch(reportUnexpected))

  router.handle('aot:root', aot.getAotRoot)
  router.handle('aot:rootInfo', () => {
    const root = aot.getAotRoot()
    // Both paths are made absolute first, so a trailing separator or a relative spelling doesn't
    // make the default root look like another one.
    return { root, isDefault: resolve(root) === resolve(defaultAotRoot()) }
  })
  router.handle('aot:listModels', () =>
    listModelFolders(aot.getAotRoot(), (line) => status.logLine('aot', line)),
  )
  router.handle('aot:summary', async () => {
    // The reason of a failure goes along, so the page can tell an index that failed from one that
    // is still being built.
    if (!aot.isReady()) return { ready: false, root: aot.getAotRoot(), modelTypes: [], error: aot.failure() }
    return aot.aotIndexRequest('summary')
  })
  router.handle('aot:elements', async (_from, filter) => {
    if (!aot.isReady()) return { ready: false, elements: [] }
    return aot.aotIndexRequest('elements', elementFilter(filter))
  })
  router.handle('aot:suggestNames', async (_from, query) => {
    if (!aot.isReady()) return []
    const { names } = await aot.aotIndexRequest('suggestNames', nameQuery(query))
    return names
  })
  router.handle('aot:readFile', async (_from, relPath) => {
    // This refuses two dots anywhere, even in a file name. Paths without them, such as absolute
    // ones, are left to `resolveInside`.
    if (typeof relPath !== 'string' || relPath.includes('..')) throw new Error('invalid path')
    const root = aot.getAotRoot()
    try {
      return await readTextFile(resolveInside(root, relPath))
    } catch (error) {
      // The order matters. Other errors pass unchanged, and a missing root is reported before the
      // index is touched; otherwise a folder that is away for a while would cost the index its
      // entries one by one.
      if (!isMissing(error)) throw error
      if (!existsSync(root)) throw new Error(`the metadata folder ${root} is not there`, { cause: error })
      // No view shows it any longer either.
      await aot.reindexFiles([relPath])
      throw new Error('the file is gone', { cause: error })
    }
  })
  router.handle('aot:reindex', () => aot.reindexAot())
  router.handle('aot:searchSources', async (_from, query, limit) => {
    // `partial` tells the page that an empty list doesn't mean there are no hits.
    if (!aot.isReady()) return { hits: [], partial: true }
    return aot.aotIndexRequest('searchSources', {
      search: optionalString(query),
      limit: optionalCount(limit),
    })
  })
  router.handle('aot:searchQuery', async (_from, query, limit) => {
    if (!aot.isReady()) return { hits: [], partial: true }
    return aot.aotIndexRequest('searchQuery', { search: optionalString(query), limit: optionalCount(limit) })
  })
  return aot
}

function elementFilter(value: unknown): ElementFilter {
  const { model, type, search, limit, offset } = fieldsOf(value)
  return {
    model: optionalString(model),
    type: optionalString(type),
    search: optionalString(search),
    limit: optionalCount(limit),
    offset: optionalCount(offset),
  }
}

/**
 * Drops what the index doesn't know instead of failing: types `['AxTable', 5]` become
 * `['AxTable']`, an unknown `member` becomes undefined, and `byType` counts only if it is exactly
 * `true`, not the text `'true'`.
 */
function nameQuery(value: unknown): NameQuery {
  const { types, of, member, search, byType } = fieldsOf(value)
  return {
    types: Array.isArray(types) ? types.filter((type) => typeof type === 'string') : [],
    of: optionalString(of),
    member: MEMBERS.find((known) => known === member),
    search: optionalString(search),
    byType: byType === true,
  }
}

/**
 * Declared below its use, which works because `nameQuery` runs only on a request, after the module
 * has loaded.
 */
const MEMBERS = ['field', 'method', 'delegate'] as const
