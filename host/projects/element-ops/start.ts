// A rename or deletion of an element also updates every project that has it. What else names the element is only
// reported (`packages/metadata-index/element-uses.ts`).
import { setTimeout as sleep } from 'node:timers/promises'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import type { AotService } from '../../aot/aot-service'
import type { HostContext } from '../../host-context'
import { findNamesake } from '../../scaffold/taken-names'
import type { ElementOps, ElementOpsDependencies } from './element-ops'

interface Dependencies
  extends Pick<AotService, 'getAotRoot' | 'aotIndexRequest' | 'reindexFiles' | 'reindexPackages'>,
    Pick<
      ElementOpsDependencies,
      'activeProjectPath' | 'findOtherModelCopy' | 'reportFileChanges' | 'unsavedTextsSettled'
    > {
  getCurrentWorkspace(): { root: string | null }
}

const UNAVAILABLE_UNDER_UDE =
  'element rename/delete targets the local packages store — unavailable under a UDE environment profile'

/** How long a rename waits for the index to follow the latest changes. The first indexing takes much longer. */
const INDEX_WAIT_MS = 2000
/**
 * At 100 ms a pause within a limit of 2000 ms, one search asks the index about twenty times at
 * most.
 */
const INDEX_CHECK_MS = 100

/** Serves the renaming and deletion of elements. The XML library and the X++ parser load on first use. */
export function startElementOpsService(
  {
    shell,
    router,
    openContext,
    status,
    changeFiles,
    runTextTask,
  }: Pick<HostContext, 'shell' | 'router' | 'openContext' | 'status' | 'changeFiles' | 'runTextTask'>,
  deps: Dependencies,
): void {
  // Holds the promise rather than its result, so requests that arrive during the first load share
  // that load and one set of operations.
  let ops: Promise<ElementOps> | undefined
  function loadOps() {
    ops ??= import('./element-ops').then(({ createElementOps }) =>
      createElementOps({
        aotRoot: deps.getAotRoot,
        // Read anew at each call, because the operations are created once and can outlive a change
        // of workspace.
        workspaceRoot: () => deps.getCurrentWorkspace().root,
        activeProjectPath: deps.activeProjectPath,
        findOtherModelCopy: deps.findOtherModelCopy,
        // A failed index request counts as no match here, while one in `findUses` rejects.
        findElements: (name) => deps.aotIndexRequest('findElements', { name }).catch(() => []),
        // Also evaluated per call, so a switch of the environment takes effect without creating
        // the operations again.
        mutationUnavailable: () =>
          openContext.current().environment.kind === 'ude' ? UNAVAILABLE_UNDER_UDE : undefined,
        findNamesake: (wanted) => findNamesake(deps, wanted),
        findUses,
        trash: shell.moveToRecycleBin,
        reindexFiles: deps.reindexFiles,
        reindexPackages: deps.reindexPackages,
        changeFiles,
        runTextTask,
        reportFileChanges: deps.reportFileChanges,
        unsavedTextsSettled: deps.unsavedTextsSettled,
        broadcast: router.broadcast,
        log: (line) => status.logLine('aot', line),
      }),
    )
    return ops
  }

  // Repeats the query while the index calls its answer partial. After the deadline the last answer
  // is returned as it is, with `partial` still set, so the caller can tell that uses may be absent
  // from it.
  async function findUses(element: { type: string; name: string }) {
    const deadline = Date.now() + INDEX_WAIT_MS
    for (;;) {
      const found = await deps.aotIndexRequest('elementUses', element)
      // Tested after the request, so there is an answer to return even if a single request
      // outlasts the whole wait.
      if (!found.partial || Date.now() >= deadline) return found
      await sleep(INDEX_CHECK_MS)
    }
  }

  router.handle('projects:renameElement', (_from, request) => {
    const names = readRequest(request)
    const renaming = loadOps().then(({ renameElement }) => renameElement(names))
    // The work is already running when the shell gets its promise. The text names it for the quit
    // handling.
    return shell.finishBeforeQuit(`renaming ${names.name} to ${names.newName}`, renaming)
  })
  router.handle('projects:deleteElement', (_from, request) => {
    // A deletion passes through the same reader, and its `newName` is simply empty when the
    // request has none.
    const names = readRequest(request)
    const deletion = loadOps().then(({ deleteElement }) => deleteElement(names))
    return shell.finishBeforeQuit(`deleting ${names.name}`, deletion)
  })
}

/**
 * Refuses nothing: a field without a text becomes an empty string, so the operations get four
 * strings and have to judge blank ones themselves.
 */
function readRequest(request: unknown) {
  const text = (field: string) => optionalString(fieldsOf(request)[field]) ?? ''
  return { name: text('name'), axType: text('axType'), model: text('model'), newName: text('newName') }
}
