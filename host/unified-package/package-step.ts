import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { validateName } from '@tarn-forge/common/validate-name'
import { listablePath } from '@tarn-forge/metadata-index/list-folder'
import { createDeployablePackage, type PackageOptions, type PackageSource } from '../package/package-builder'

export interface ModuleLocation {
  /** The folder directly under the metadata root that holds the module. */
  model: string
  module: string
}

export type UdePackageResult = { ok: true; zipPath: string } | { ok: false; detail: string }

/** Writes a module's deployable package into `folder`: the package stage of a UDE deploy. */
export async function packageModule(
  module: string,
  toolchain: PackageSource,
  folder: string,
  options: Pick<PackageOptions, 'records' | 'builtSince' | 'signal'>,
): Promise<UdePackageResult> {
  const { sources } = toolchain.folders
  const location = await findModelForModule(sources, module)
  if (!location) return { ok: false, detail: `no model folder under ${sources} contains module ${module}` }
  const version = `ude-${Date.now()}`
  try {
    const request = {
      packageName: module,
      version,
      models: [location.model],
      outputPath: join(folder, `${module}-${version}.zip`),
    }
    const { zipPath } = await createDeployablePackage(toolchain, request, options)
    return { ok: true, zipPath }
  } catch (error) {
    return { ok: false, detail: messageOf(error) }
  }
}

async function findModelForModule(root: string, module: string): Promise<ModuleLocation | null> {
  if (validateName(module)) return null
  // A deploy names the package that it has built, whose models can all have other names.
  if (existsSync(join(root, module, 'Descriptor'))) return { model: module, module }
  const names = await readdir(listablePath(root)).catch((): string[] => [])
  const model = names
    .filter((name) => name !== 'bin' && !name.startsWith('_') && !name.includes('.staging'))
    .find((name) => existsSync(join(root, name, module)))
  return model ? { model, module } : null
}
