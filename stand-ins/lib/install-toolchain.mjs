// Installs the stand-ins for a build into the `bin` of a metadata folder, and prints their paths as JSON.
// A folder that doesn't exist is created as a copy of the samples.
import { cpSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { writeLauncher } from './launcher.mjs'

const [root] = process.argv.slice(2)
if (!root) {
  console.error('usage: npm run stand-in:toolchain -- <metadata folder>')
  process.exit(2)
}
if (!existsSync(root)) cpSync(new URL('../../samples', import.meta.url), root, { recursive: true })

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
  writeLauncher(name, join(root, 'bin', file)),
])
console.log(JSON.stringify(Object.fromEntries(paths), null, 2))
