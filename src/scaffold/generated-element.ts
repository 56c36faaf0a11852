import { sameName } from '@tarn-forge/common/model-rules'
import type { ContextBridge } from '../../host/bridge/channels'
import { bridge } from '../bridge'
import { dispatch } from '../dom/page-events'
import { findDestination, listDestinations } from './folder-suggestions'

const INDEX_RETRY_DELAY_MS = 1500

/** Shows a new element in the explorer and the editor, and adds it to the active project of its model. */
export function showGeneratedElement(
  { projects }: ContextBridge,
  relPath: string,
  folder?: string,
  isBehind = false,
): void {
  dispatch('xpp:aot-reload')
  dispatch('xpp:open-file', { relPath, isNew: true, isBehind })
  addGeneratedToActiveProject(projects, relPath, folder).catch(() => {
    // The element is written and open, and can be added to the project by hand.
  })
}

/** Waits before a retry, to let the index take in a file that has just been written. */
export function waitForIndex(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, INDEX_RETRY_DELAY_MS))
}

async function addGeneratedToActiveProject(
  { addElement }: ContextBridge['projects'],
  relPath: string,
  folder?: string,
) {
  const [packageName = '', modelName = '', axType, fileName = ''] = relPath.split(/[\\/]/)
  const state = await bridge.projects.state()
  if (!state.ok || !state.active) return
  const destination = findDestination(await listDestinations(), packageName, modelName)
  if (!sameName(state.active.model, destination?.record.name ?? packageName)) return

  const request = { name: fileName.replace(/\.xml$/i, ''), axType, ...(folder && { folder }) }
  const result = await addElement(request)
  if (result.ok || result.code !== 'not-indexed') return
  await waitForIndex()
  await addElement(request)
}
