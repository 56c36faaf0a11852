import { existsSync, readFileSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { isToolFolder, sameName } from '@tarn-forge/common/model-rules'
import { type FolderEntry, listFolderSync } from '@tarn-forge/metadata-index/list-folder'
import { findProgram } from '@tarn-forge/process-runner'
import type { ToolchainInfo } from './types'

export interface ToolchainSearch {
  /** The metadata root, which holds the sources to compile. */
  root: string
  /** Further folders with packages, configured by the user or the platform. */
  references?: readonly string[]
  /** The drives that may hold the package store of a development VM, such as "K:". UDE has none. */
  vmDrives?: readonly string[]
}

const PACKAGE_TEMPLATE = join('CustomDeployablePackage', 'ImportISVLicense.zip')

/**
 * Finds the platform's tools, which are in the `bin` folder of a package store: the metadata root itself, one of its
 * reference folders, or the store of the development VM. Unless the root is such a store, it can be a cloned repository,
 * so its own tools are the last resort. It starts no process and never throws.
 */
export function detectToolchain({ root, references = [], vmDrives = [] }: ToolchainSearch): ToolchainInfo {
  const sources = resolve(root)
  const configured = [sources, ...references.map((folder) => resolve(folder))]
  const tools =
    firstToolsIn(isStoreOfVm(sources, vmDrives) ? configured : configured.slice(1)) ??
    firstToolsIn(vmStores(vmDrives)) ??
    firstToolsIn([sources])

  // The server of a VM loads its packages from the VM's store. Elsewhere, a package is compiled where its sources are.
  const usesVmStore = tools && (!configured.includes(tools.packagesPath) || isVmStore(tools.packagesPath))
  const compiled = usesVmStore ? tools.packagesPath : sources
  return {
    ...(tools ?? NO_TOOLS),
    folders: {
      sources,
      compiled,
      references: [...new Set([compiled, ...configured.slice(1), ...(tools ? [tools.packagesPath] : [])])],
    },
    models: packageFoldersIn(sources),
  }
}

type Tools = Omit<ToolchainInfo, 'folders' | 'models'>

const NO_TOOLS: Tools = {
  xppcPath: null,
  packagesPath: '',
  xppbpPath: null,
  reportscPath: null,
  labelcPath: null,
  modelUtilPath: null,
  packageTemplatePath: null,
}

function firstToolsIn(stores: Iterable<string>): Tools | undefined {
  for (const store of stores) {
    const tools = toolsIn(resolve(store))
    if (tools) return tools
  }
  return undefined
}

/** A generator, so that later drives are only touched when needed. */
function* vmStores(drives: readonly string[]): Generator<string> {
  for (const drive of drives) {
    yield usualStoreOn(drive)
    const configured = readPackageDirectory(join(`${drive}/`, 'AosService', 'WebRoot', 'web.config'))
    if (configured) yield configured
  }
}

/** Whether the folder is where a development VM with these drives has its package store. */
export function isStoreOfVm(folder: string, drives: readonly string[]): boolean {
  return drives.some((drive) => sameName(resolve(usualStoreOn(drive)), folder))
}

const usualStoreOn = (drive: string) => join(`${drive}/`, 'AosService', 'PackagesLocalDirectory')

function isVmStore(store: string): boolean {
  return sameName(basename(dirname(store)), 'AosService')
}

/** The file also holds database passwords, so nothing else of it may leave this function. */
function readPackageDirectory(webConfig: string): string | undefined {
  try {
    const row = /<add\s[^<>]*key="Aos\.PackageDirectory"[^<>]*>/i.exec(readFileSync(webConfig, 'utf8'))
    return row?.[0].match(/\svalue="([^"]*)"/)?.[1]
  } catch {
    return undefined // Most drives have no such file.
  }
}

function toolsIn(store: string): Tools | undefined {
  const binName = listFolder(store).find(({ name }) => sameName(name, 'bin'))?.name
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
  const template = join(bin, PACKAGE_TEMPLATE)
  return {
    xppcPath,
    packagesPath: store,
    xppbpPath: findTool('xppbp'),
    reportscPath: findTool('reportsc'),
    labelcPath: findTool('labelc'),
    modelUtilPath: findTool('ModelUtil'),
    packageTemplatePath: existsSync(template) ? template : null,
  }
}

function packageFoldersIn(root: string): string[] {
  return listFolder(root)
    .filter((entry) => entry.isDirectory() || entry.isSymbolicLink())
    .map(({ name }) => name)
    .filter((name) => !isToolFolder(name) && !sameName(name, 'bin'))
    .sort()
}

function listFolder(folder: string): FolderEntry[] {
  try {
    return listFolderSync(folder)
  } catch {
    return [] // A folder that can't be read holds no usable toolchain.
  }
}
