import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createTaskQueue } from '@tarn-forge/common/task-queue'
import type { ShellWindow } from './desktop-shell'
import type { Devtools } from './devtools'
import { poll } from './poll'

const MANIFEST = {
  manifest_version: 3,
  name: 'Zoom',
  version: '1',
  background: { service_worker: 'worker.js' },
}
const ZOOM_STEP = 0.5
const WORKER_TIMEOUT_MS = 15_000

/**
 * Returns a function that sets the browser's native page zoom, which unlike CSS zoom keeps coordinates consistent. The
 * DevTools protocol has no command for it, so a small extension is installed for each call.
 */
export function createZoom(devtools: Devtools, folder: string) {
  const enqueue = createTaskQueue()

  async function setZoom(windowId: number, factor: number) {
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, 'manifest.json'), JSON.stringify(MANIFEST))
    writeFileSync(join(folder, 'worker.js'), '')
    const { id } = await devtools.send('Extensions.loadUnpacked', { path: folder })
    try {
      const worker = await devtools.attach(await findWorker(id))
      const expression = `globalThis.chrome?.tabs?.query({ windowId: ${windowId} })
        .then(([tab]) => chrome.tabs.setZoom(tab.id, ${factor}))
        .then(() => true)`
      await retry(async () => {
        const { result } = await worker.send('Runtime.evaluate', {
          expression,
          awaitPromise: true,
          returnByValue: true,
        })
        return result.value as true | undefined
      })
    } finally {
      await devtools.send('Extensions.uninstall', { id })
    }
  }

  const findWorker = (extension: string) =>
    retry(async () => {
      const { targetInfos } = await devtools.send('Target.getTargets')
      return targetInfos.find(({ url }) => url.startsWith(`chrome-extension://${extension}/`))?.targetId
    })

  return (windowId: number, factor: number): Promise<void> => enqueue(() => setZoom(windowId, factor))
}

/** The extension's worker starts asynchronously. */
const retry = <T>(attempt: () => Promise<T | undefined>) =>
  poll(attempt, WORKER_TIMEOUT_MS, 'the browser did not apply the zoom')

/** Applies a zoom command: "reset", "in" or "out". Other values are ignored. */
export function zoomByStep(window: ShellWindow, direction: unknown): void {
  if (direction === 'reset') window.zoomLevel = 0
  if (direction === 'in') window.zoomLevel += ZOOM_STEP
  if (direction === 'out') window.zoomLevel -= ZOOM_STEP
}
