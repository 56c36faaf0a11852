import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { validateName } from '@tarn-forge/common/validate-name'
import { createDeployablePackage } from '../package/package-builder'

export interface ModuleLocation {
  /** The folder directly under the metadata root that holds the module. */
  model: string
  module: string
}

export type UdePackageResult = { ok: true; zipPath: string } | { ok: false; detail: string }

/** Returns the package stage of a UDE deploy, which writes a module's deployable package into a new run folder. */
export function makeUdePackageStep({ metadataRoot, workDir }: { metadataRoot: string; workDir?: string }) {
  return async (module: string): Promise<UdePackageResult> => {
    const location = await findModelForModule(metadataRoot, module)
    if (!location)
      return { ok: false, detail: `no model folder under ${metadataRoot} contains module ${module}` }
    const version = `ude-${Date.now()}`
    try {
      const { zipPath } = await createDeployablePackage(metadataRoot, {
        packageName: module,
        version,
        models: [location.model],
        outputPath: join(makeRunWorkDir(workDir), `${module}-${version}.zip`),
      })
      return { ok: true, zipPath }
    } catch (error) {
      return { ok: false, detail: messageOf(error) }
    }
  }
}

/** Returns the path of a new run folder; the caller creates it. */
export function makeRunWorkDir(base = join(tmpdir(), 'tarn-forge-ude')): string {
  return join(base, `run-${Date.now()}-${randomUUID()}`)
}

async function findModelForModule(root: string, module: string): Promise<ModuleLocation | null> {
  if (validateName(module)) return null
  // A deploy names the package that it has built, whose models can all have other names.
  if (existsSync(join(root, module, 'Descriptor'))) return { model: module, module }
  const names = await readdir(root).catch((): string[] => [])
  const model = names
    .filter((name) => name !== 'bin' && !name.startsWith('_') && !name.includes('.staging'))
    .find((name) => existsSync(join(root, name, module)))
  return model ? { model, module } : null
}
