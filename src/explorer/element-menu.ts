/*
 * Builds the context menus for the tree's type and element nodes, and turns a chosen row into a
 * page event or a call to the given `open`. The type menu opens at once, while the lookup of its
 * dialog defaults is still running. The element menu first waits for the active model, the
 * projects and the web client rows. Both menus share one `latest` guard, so that a slow element
 * menu can't appear after a newer request.
 */
import { createLatest } from '@tarn-forge/common/latest'
import { SCAFFOLD_TITLES, type ScaffoldKind } from '@tarn-forge/common/scaffold-kinds'
import { listWizardRows } from '@tarn-forge/common/wizards'
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import { canExtend } from '@tarn-forge/scaffolding/extension-kinds'
import { bridge } from '../bridge'
import { dispatch, type NewObjectRequest, type WizardPrefill } from '../dom/page-events'
import type { MenuRow } from '../widgets/context-menu'
import { showExplorerMenu } from './explorer-menu'
import { addToProjectRows, createExtensionRow } from './project-rows'
import { webClientRows } from './web-links'

const DESIGNER_TYPES = ['AxTable', 'AxEnum', 'AxEdt', 'AxForm']

/**
 * Both menus filter this list, so its order is the order of their extension rows.
 */
const EXTENSIONS: ScaffoldKind[] = ['classExtension', 'cocWrapper', 'eventHandler', 'tableExtension']

/** The extension kinds offered on each type node. */
const EXTENSION_KINDS_BY_TYPE: Record<string, ScaffoldKind[]> = {
  AxTableExtension: ['tableExtension'],
  AxClass: ['classExtension', 'cocWrapper', 'eventHandler'],
  AxClassExtension: ['classExtension', 'cocWrapper', 'eventHandler'],
}

/** The context menus of the AOT tree's element and type nodes. */
export function createElementMenus(open: (relPath: string) => void) {
  const latest = createLatest()

  return {
    showTypeMenu(model: string, type: string, x: number, y: number) {
      // Looked up while the menu is open, so that the dialog doesn't wait for the host.
      const prefill = prefillForType(model, type)
      const rows = [
        ...listWizardRows(type).map(({ wizardId, label }) =>
          newObjectRow(label, { kind: 'wizard', wizardId }, prefill),
        ),
        ...EXTENSIONS.filter((kind) => EXTENSION_KINDS_BY_TYPE[type]?.includes(kind)).map((kind) =>
          newObjectRow(`${SCAFFOLD_TITLES[kind]} here`, { kind }, prefill),
        ),
      ]
      // An element menu that is still waiting must not open after this one, even if this type has
      // no rows to show.
      latest.cancel()
      if (rows.length > 0) showExplorerMenu(x, y, rows)
    },

    async showElementMenu(element: IndexElementRow, x: number, y: number) {
      const { name, type, file_path } = element
      const isCurrent = latest.begin()
      // Taken before the first await, so that it can be compared afterwards and the project rows
      // act on the environment that the element came from.
      const context = bridge.currentContext()
      // If a service fails, the menu still opens without that service's items.
      const [anchor, projects, webRows] = await Promise.all([
        bridge.activeModel.get().catch(() => null),
        bridge.projects.state().catch(() => null),
        webClientRows(element),
      ])
      // The element may belong to an environment that has been left meanwhile.
      if (!isCurrent() || bridge.currentContext() !== context) return
      showExplorerMenu(x, y, [
        { label: `Open ${name}`, run: () => open(file_path) },
        ...(DESIGNER_TYPES.includes(type)
          ? [
              {
                label: `Open Designer for ${name}`,
                run: () => dispatch('xpp:open-designer', { relPath: file_path }),
              },
            ]
          : []),
        ...EXTENSIONS.filter((kind) => canExtend(kind, type)).map((kind) =>
          newObjectRow(
            `${SCAFFOLD_TITLES[kind]} for ${name}`,
            { kind },
            { ...prefillFromRelPath(file_path), targetName: name, axType: type },
          ),
        ),
        ...(anchor ? [createExtensionRow(element, anchor, projects?.active ?? null)] : []),
        ...(projects ? addToProjectRows(context, element, projects) : []),
        ...webRows,
      ])
    },
  }
}

function newObjectRow(
  label: string,
  request: NewObjectRequest,
  prefill: WizardPrefill | Promise<WizardPrefill>,
): MenuRow {
  // The defaults are awaited only when the row is chosen, so a slow lookup delays the dialog and
  // not the menu.
  return { label, run: async () => dispatch('xpp:new-object', { ...request, prefill: await prefill }) }
}

async function prefillForType(model: string, type: string): Promise<WizardPrefill> {
  // One element is enough, because only the folders in its path are used. A failed lookup counts
  // as finding none; without the catch, a rejection would go unhandled whenever the menu is closed
  // without a choice.
  const found = await bridge.aot.elements({ model, type, limit: 1 }).catch(() => null)
  const sibling = found?.elements[0]
  // A sibling at `Fleet/Core/AxClass/A.xml` gives the model `Fleet` and the module `Core`. Without
  // one, the clicked model is kept and the module stays empty.
  return sibling ? prefillFromRelPath(sibling.file_path) : { model, module: '' }
}

/** Returns the model and module folders of an element, as defaults for a new sibling element. */
function prefillFromRelPath(relPath: string): { model: string; module: string } {
  const [model = '', module = ''] = relPath.split(/[\\/]/)
  return { model, module }
}
