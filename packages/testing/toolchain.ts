import { execFileSync } from 'node:child_process'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type StandIn, standInAt } from './stand-in'
import { tempFolder } from './temp-folder'

const INSTALLER = fileURLToPath(new URL('../../stand-ins/lib/install-toolchain.mjs', import.meta.url))
export const PACKAGE_TEMPLATE = fileURLToPath(new URL('../../stand-ins/package-template', import.meta.url))

/**
 * Installs the stand-ins for a build into the package store, which is the metadata folder `root` unless given. By
 * default, `root` is a temporary copy of the samples. `env` has the variables with which the application finds them.
 */
export function installToolchain(root = join(tempFolder(), 'Packages Local'), store = root) {
  const paths = JSON.parse(execFileSync(process.execPath, [INSTALLER, root, store], { encoding: 'utf8' }))
  const tool = (name: string): StandIn => standInAt(paths[name])
  return {
    root,
    env: { XPP_AOT_ROOT: root, PATH: `${join(store, 'bin')}${delimiter}${process.env.PATH}` },
    xppc: tool('xppc'),
    xppbp: tool('xppbp'),
    reportsc: tool('reportsc'),
    labelc: tool('labelc'),
    modelUtil: tool('model-util'),
    powershell: tool('powershell'),
    whoami: tool('whoami'),
    iisreset: tool('iisreset'),
    pac: tool('pac'),
  }
}
