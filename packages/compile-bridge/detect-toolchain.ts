import { type Dirent, readdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { sameName } from '@tarn-forge/common/model-rules'
import { pathFromEnvValue } from '@tarn-forge/common/typed-path'
import { findProgram } from '@tarn-forge/process-runner'
import type { ToolchainInfo } from './types'

/** Cloud-hosted VMs use K: or J:, and the downloadable VM uses C:. */
const DRIVE_LETTERS = 'KCJIDEFGHLMNOPQRSTUVWXYZ'

/**
 * Finds the platform's tools in the `bin` folder of `root`. Without a root it tries XPP_AOT_ROOT and then the
 * package stores of a development VM. It starts no process and never throws.
 */
export function detectToolchain(root?: string): ToolchainInfo {
  for (const store of root ? [root] : candidateStores()) {
    const toolchain = toolchainIn(resolve(store))
    if (toolchain) return toolchain
  }
  return {
    xppcPath: null,
    packagesPath: '',
    models: [],
    xppbpPath: null,
    reportscPath: null,
    labelcPath: null,
  }
}

/** A generator, so that later drives, which may be slow network shares, are only touched when needed. */
function* candidateStores(): Generator<string> {
  const envRoot = pathFromEnvValue(process.env.XPP_AOT_ROOT)
  if (envRoot) yield envRoot

  const lettered = process.platform === 'win32' ? [...DRIVE_LETTERS].map((letter) => `${letter}:`) : []
  for (const drive of new Set([pathFromEnvValue(process.env.ServiceDrive), ...lettered])) {
    if (!drive) continue
    const aosService = join(`${drive}/`, 'AosService')
    yield join(aosService, 'PackagesLocalDirectory')
    const configured = readPackageDirectory(join(aosService, 'WebRoot', 'web.config'))
    if (configured) yield configured
  }
}

/** The file also holds database passwords, so nothing else of it may leave this function. */
function readPackageDirectory(webConfig: string): string | undefined {
  try {
    const row = /<add\s[^>]*key="Aos\.PackageDirectory"[^>]*>/i.exec(readFileSync(webConfig, 'utf8'))
    return row?.[0].match(/\svalue="([^"]*)"/)?.[1]
  } catch {
    return undefined // Most drives have no such file.
  }
}

function toolchainIn(store: string): ToolchainInfo | undefined {
  const folders = listFolder(store)
    .filter((entry) => (entry.isDirectory() || entry.isSymbolicLink()) && !entry.name.startsWith('.'))
    .map(({ name }) => name)
  const binName = folders.find((name) => sameName(name, 'bin'))
  if (!binName) return undefined

  const bin = join(store, binName)
  const files = listFolder(bin).filter((entry) => !entry.isDirectory())
  function findTool(tool: string): string | null {
    // The letter case of the file names differs between platform versions.
    const file = files.find(({ name }) => sameName(name, `${tool}.exe`))
    return file ? join(bin, file.name) : (findProgram(join(bin, tool)) ?? null)
  }

  const xppcPath = findTool('xppc')
  if (!xppcPath) return undefined
  return {
    xppcPath,
    packagesPath: store,
    models: folders.filter((name) => name !== binName).sort(),
    xppbpPath: findTool('xppbp'),
    reportscPath: findTool('reportsc'),
    labelcPath: findTool('labelc'),
  }
}

function listFolder(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return [] // A folder that can't be read holds no usable toolchain.
  }
}
