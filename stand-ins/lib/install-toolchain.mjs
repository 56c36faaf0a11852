// Installs the stand-ins for a build into the `bin` of a package store, and prints their paths as JSON.
// The store is the metadata folder itself unless a second folder is given. A metadata folder that doesn't exist is
// created from the samples; with a separate store, Microsoft's package among them goes there.
import { createWriteStream, existsSync, mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { cp } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { fileURLToPath } from 'node:url'
import { ensurePackages } from '../../scripts/prepare.mjs'
import { writeLauncher } from './launcher.mjs'

const SAMPLES = fileURLToPath(new URL('../../samples', import.meta.url))
const TEMPLATE = fileURLToPath(new URL('../package-template', import.meta.url))

const [root, store = root] = process.argv.slice(2)
if (!root) {
  console.error('usage: npm run stand-in:toolchain -- <metadata folder> [<package store>]')
  process.exit(2)
}
// First, because a second run refuses launchers that a failed one has left.
await ensurePackages()
if (!existsSync(root)) {
  for (const name of readdirSync(SAMPLES))
    await cp(join(SAMPLES, name), join(name === 'ApplicationSuite' ? store : root, name), { recursive: true })
}

// On Windows the launchers are batch files, which are found without ".exe".
const exe = process.platform === 'win32' ? '' : '.exe'
const fileNames = {
  xppc: `xppc${exe}`,
  xppbp: `xppbp${exe}`,
  reportsc: `reportsc${exe}`,
  labelc: `LabelC${exe}`,
  'model-util': `ModelUtil${exe}`,
  powershell: 'powershell',
  whoami: 'whoami',
  iisreset: 'iisreset',
  pac: 'pac',
}
const paths = Object.entries(fileNames).map(([name, file]) => [
  name,
  writeLauncher(name, join(store, 'bin', file)),
])
await zipTemplate(join(store, 'bin', 'CustomDeployablePackage', 'ImportISVLicense.zip'))
console.log(JSON.stringify(Object.fromEntries(paths), null, 2))

/** Like the real template, the copy in `bin` doesn't name the platform's version. */
async function zipTemplate(target) {
  const { ZipFile } = await import('yazl')
  const zip = new ZipFile()
  for (const name of readdirSync(TEMPLATE, { recursive: true })) {
    const path = join(TEMPLATE, name)
    if (!statSync(path).isFile()) continue
    const content = readFileSync(path, 'utf8').replace(/^ *<Platform.*\r?\n/gm, '')
    zip.addBuffer(Buffer.from(content), name.replaceAll('\\', '/'))
  }
  zip.end()
  mkdirSync(dirname(target), { recursive: true })
  await pipeline(zip.outputStream, createWriteStream(target))
}
