import { join } from 'node:path'
import type { IpcResult } from '@tarn-forge/common/ipc-result'
import {
  axTypeForStartupType,
  normalizeStartupType,
  validateStartupObject,
} from '@tarn-forge/common/project-rules'
import { readTextFile } from '../disk/text-file'
import type { ProjectPropertiesPatch } from './channels'
import { editProject } from './edit-project'
import type { ProjectServiceDeps } from './project-deps'

/** Writes all of the given properties or none. The result has a warning if the startup object is unverified. */
export function setProperties(
  deps: ProjectServiceDeps,
  relPath: string,
  patch: ProjectPropertiesPatch,
): Promise<IpcResult> {
  return editProject<unknown>(deps, relPath, async ({ data, graph, save }) => {
    const setsStartup = patch.startupObjectType !== undefined || patch.startupObject !== undefined
    const type = patch.startupObjectType ?? ''
    const name = patch.startupObject?.trim() ?? ''
    const result: IpcResult = setsStartup
      ? await checkStartupObject(deps, { type, name, model: data.model }, graph.ready)
      : { ok: true }
    if (!result.ok) return result

    await save('properties', {
      ...(setsStartup && { startupObjectType: normalizeStartupType(type), startupObject: name }),
      company: patch.company?.trim() ?? data.company,
      partition: patch.partition?.trim() ?? data.partition,
      syncDbOnBuild: patch.syncDbOnBuild ?? data.syncDbOnBuild,
    })
    return result
  })
}

async function checkStartupObject(
  deps: ProjectServiceDeps,
  { type, name, model }: { type: string; name: string; model: string },
  indexReady: boolean,
) {
  const axType = axTypeForStartupType(type)
  // The startup object can belong to another model than the project. The match by name alone lets the refusal say
  // which type the element really has.
  const [ofModel, ofOtherModel, ofAnyType] = await deps.lookupElements([
    { name, type: axType, model },
    { name, type: axType },
    { name },
  ])
  const ofType = ofModel ?? ofOtherModel
  const classHasMain =
    ofType && type === 'Class' ? await declaresMain(join(deps.aotRoot(), ofType.file_path)) : null
  return validateStartupObject({ type, name, indexReady, element: ofType ?? ofAnyType, classHasMain })
}

/** Returns null if the class can't be read. */
function declaresMain(classFile: string): Promise<boolean | null> {
  return readTextFile(classFile).then(
    (xml) => /<Name>\s*main\s*<\/Name>/i.test(xml),
    () => null,
  )
}
