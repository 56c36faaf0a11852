import { fileURLToPath } from 'node:url'
import type { DesktopShell } from '../host/shell/desktop-shell'
import { startDesktopShell } from '../host/shell/start-shell'

/** Next to the compiled benchmarks. */
const pageFolder = fileURLToPath(new URL('bare-editor', import.meta.url))

/** Builds the page that `openBareEditor` shows. */
export async function buildBareEditor(): Promise<void> {
  const { build } = await import('vite')
  await build({
    configFile: false,
    root: 'bench/bare-editor',
    base: './',
    logLevel: 'warn',
    build: {
      outDir: pageFolder,
      emptyOutDir: true,
      target: 'chrome120',
      assetsInlineLimit: 0,
      chunkSizeWarningLimit: 6000,
    },
    worker: { format: 'es' },
  })
}

/** Opens a window like the workbench's that contains only the code editor. */
export async function openBareEditor(): Promise<DesktopShell> {
  const shell = await startDesktopShell({ applicationName: 'tarn-forge', version: '0', pageFolder })
  const window = await shell.openWindow({ width: 1280, height: 800, background: '#1e1e1e', title: 'Bare' })
  await window.load('index.html')
  return shell
}
