// Preview and commit plan a wizard's files in the same way, with a pure builder (`packages/scaffolding/builders/`). The
// field and EDT types that the builder asks for are read through the index. Either all files are written or none.
import type { AotService } from '../aot/aot-service'
import type { OmitPrebuilt } from '../build/prebuilt-packages'
import type { HostContext } from '../host-context'
import type { PlacementSources } from '../scaffold/scaffold-precondition'
import type { WizardCore } from './wizard-service'

/** Previews and writes the files of the wizards. The service and its builders are loaded by the first request. */
export function startWizardService(
  {
    shell,
    router,
    status,
    runTextTask,
    changeFiles,
  }: Pick<HostContext, 'shell' | 'router' | 'status' | 'runTextTask' | 'changeFiles'>,
  sources: PlacementSources &
    Pick<AotService, 'getAotRoot' | 'reindexFiles'> & { omitPrebuilt: OmitPrebuilt },
): void {
  let loading: Promise<WizardCore> | undefined
  const core = () => (loading ??= load())

  async function load() {
    const [
      { createWizardCore },
      { resolveExtensionPlacement },
      { findNamesake },
      { checkCanName, checkChange },
    ] = await Promise.all([
      import('./wizard-service'),
      import('../scaffold/scaffold-precondition'),
      import('../scaffold/taken-names'),
      import('../scaffold/check-change'),
    ])
    return createWizardCore({
      getAotRoot: sources.getAotRoot,
      runTextTask,
      changeFiles,
      omitPrebuilt: sources.omitPrebuilt,
      findElements: async (filter) => (await sources.aotIndexRequest('elements', filter)).elements,
      findNamesake: (wanted) => findNamesake(sources, wanted),
      checkCanName: (relPath, other) => checkCanName(sources.aotIndexRequest, relPath, other),
      checkChange: (change) => checkChange({ ...sources, runTextTask }, change),
      resolvePlacement: (request) => resolveExtensionPlacement(request, sources),
      reindex: sources.reindexFiles,
      log: (line) => status.logLine('aot', `[wizard] ${line}`),
    })
  }

  router.handle('wizard:checkBasics', async (_from, basics) => (await core()).checkBasics(basics))
  router.handle('wizard:lookUp', async (_from, references) => (await core()).lookUp(references))
  router.handle('wizard:preview', async (_from, request) => (await core()).preview(request))
  router.handle('wizard:commit', (_from, request) =>
    shell.finishBeforeQuit(
      'writing the new elements',
      core().then(({ commit }) => commit(request)),
    ),
  )
}
