// Tests are discovered in the index and run by SysTestConsole. The lines of its console give live outcomes, which the
// result file overrides at the end.
import { messageOf } from '@tarn-forge/common/ipc-result'
import { fieldsOf, isNonEmptyString } from '@tarn-forge/common/type-guards'
import type { DiscoveredTestClass } from '@tarn-forge/metadata-index/rows'
import type { ActiveModelService } from '../active-model/start'
import { isSamePath } from '../disk/inside'
import type { FindToolchain } from '../environment/toolchain'
import type { HostContext } from '../host-context'
import type { TestRunRequest, TestRunState } from './channels'
import { createTestRunService } from './test-run-service'
import { buildTestTree } from './test-tree'
import { findUntestedChanges, type UntestedChangesDeps } from './untested-changes'

/**
 * The root and the toolchain come as functions because the user can switch roots while the service
 * lives; don't cache their results at startup.
 */
interface Dependencies extends UntestedChangesDeps, Pick<ActiveModelService, 'getActiveModelAnchor'> {
  findToolchain: FindToolchain
  getAotRoot(): string
}

/** Starts the discovery of X++ tests and the service that runs them. */
export function startXppTestsService(
  {
    shell,
    router,
    openContext,
    rootSwitch,
    status,
    log,
    operations,
    runTextTask,
    useCompiledOutput,
  }: HostContext,
  deps: Dependencies,
): void {
  const { findToolchain, getAotRoot, aotIndexRequest, getActiveModelAnchor } = deps
  // A failure is reported in the result with ok set to false, so that the caller gets a usable
  // tree either way. An error that the index returns itself keeps the classes that came with it.
  router.handle('test:discover', async (_from, payload) => {
    const { model } = fieldsOf(payload)
    try {
      const query = isNonEmptyString(model) ? { model } : {}
      const { classes, partial, truncated, error } = await aotIndexRequest('tests', query)
      // Only an unfiltered list that was cut needs the second request; a query for one model is
      // left as it is.
      const omitted = truncated && !query.model ? await listActiveTests(classes) : []
      return { ok: !error, tree: buildTestTree([...classes, ...omitted]), partial, truncated, reason: error }
    } catch (error) {
      return {
        ok: false,
        tree: buildTestTree([]),
        partial: false,
        truncated: false,
        reason: messageOf(error),
      }
    }
  })

  /** The index limits its list. The tests of the model that is being worked on must not be missing. */
  async function listActiveTests(listed: DiscoveredTestClass[]) {
    const { activeModel: model } = await getActiveModelAnchor()
    if (!model) return []
    // Classes are compared by file path, so that one that made it into the cut list doesn't appear
    // twice in the tree.
    const listedPaths = new Set(listed.map(({ filePath }) => filePath))
    const { classes } = await aotIndexRequest('tests', { model })
    return classes.filter(({ filePath }) => !listedPaths.has(filePath))
  }

  // The root of the last published run state; empty until a run publishes one.
  let testedRoot = ''
  /** Leaves out the results of another metadata root, whose tests can have the same names as those that are listed. */
  function shownState(state = service.getState()): TestRunState {
    // Only the per-test data is blanked. The other fields, such as `running` and `summary`, stay,
    // and `testedFolder` says where the results belong.
    return isSamePath(openContext.follow(getAotRoot), testedRoot)
      ? state
      : { ...state, nodeStates: {}, results: [], oldFailures: [], testedFolder: testedRoot }
  }
  const service = createTestRunService({
    log,
    operations,
    runTextTask,
    useCompiledOutput,
    findUntestedChanges: (classes) => findUntestedChanges(classes, deps),
    metadataRoot: getAotRoot,
    // Falls back to the metadata root when the toolchain has no packages path.
    root: () => findToolchain().packagesPath || getAotRoot(),
    compiledFolder: () => findToolchain().folders.compiled,
    profileKind: () => openContext.current().environment.kind,
    logLine: (line) => status.logLine('aos', line),
    // testedRoot must be set before shownState is called, which compares it with the open root.
    // Otherwise the first state of a run in a new root would be blanked.
    onState(state) {
      // A run keeps its root.
      testedRoot = getAotRoot()
      router.broadcast('testrun:state', shownState(state))
    },
    onOutput: (text) => router.broadcast('testrun:output', { text, heartbeat: false }),
  })
  // Called without arguments so that the default applies; passing shownState itself would hand it
  // the router's arguments as a state.
  router.handle('testrun:state', () => shownState())
  // A switch of roots changes what may be shown without any change in the run, so the state is
  // sent again.
  rootSwitch.addStep(() => router.broadcast('testrun:state', shownState()))
  router.handle('testrun:start', (_from, payload) => service.start(normalizeTestRunPayload(payload)))
  router.handle('testrun:cancel', () => {
    service.cancel()
    return true
  })
  shell.onWillQuit(service.shutDown)
}

/**
 * Makes a valid request from an unchecked payload by dropping malformed entries. `classes` wins
 * over `className`: { className: 'A' } gives ['A'], and a payload with neither gives an empty
 * list. An empty class name is kept in `tests`, where it is allowed.
 */
function normalizeTestRunPayload(payload: unknown): TestRunRequest {
  const fields = fieldsOf(payload)
  const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
  const classes = listOf(fields.classes).filter(isNonEmptyString)
  return {
    classes: classes.length > 0 ? classes : [fields.className].filter(isNonEmptyString),
    method: isNonEmptyString(fields.method) ? fields.method : undefined,
    tests: listOf(fields.tests)
      .map(fieldsOf)
      .flatMap(({ className, method }) =>
        typeof className === 'string' && typeof method === 'string' ? [{ className, method }] : [],
      ),
  }
}
