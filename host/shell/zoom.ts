import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { ShellWindow } from './desktop-shell'
import type { Devtools } from './devtools'

const MANIFEST = {
  manifest_version: 3,
  name: 'Zoom',
  version: '1',
  background: { service_worker: 'worker.js' },
}
const ZOOM_STEP = 0.5
const ATTEMPTS = 100
const ATTEMPT_MS = 10

/**
 * Sets the browser's own page zoom, under which every position in a page still fits. The DevTools protocol has no
 * command for it, but an extension may do it; ours is there only for that moment.
 */
export function createZoom(devtools: Devtools, folder: string) {
  let lastStep: Promise<void> = Promise.resolve()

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
      await repeat(async () => {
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
    repeat(async () => {
      const { targetInfos } = await devtools.send('Target.getTargets')
      return targetInfos.find(({ url }) => url.startsWith(`chrome-extension://${extension}/`))?.targetId
    })

  return (windowId: number, factor: number): Promise<void> => {
    const done = lastStep.then(() => setZoom(windowId, factor))
    lastStep = done.catch(() => {})
    return done
  }
}

/** What the menu's zoom rows do: "reset", "in" or "out"; anything else does nothing. */
export function zoomByStep(window: ShellWindow, direction: unknown): void {
  if (direction === 'reset') window.zoomLevel = 0
  if (direction === 'in') window.zoomLevel += ZOOM_STEP
  if (direction === 'out') window.zoomLevel -= ZOOM_STEP
}

/** The extension's worker needs a moment to come up. */
async function repeat<T>(look: () => Promise<T | undefined>): Promise<T> {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const found = await look()
    if (found) return found
    await pause(ATTEMPT_MS)
  }
  throw new Error('the browser did not take the zoom')
}
