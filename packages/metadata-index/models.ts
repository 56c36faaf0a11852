import { plainText } from './element-xml'
import type { IndexModelReference, IndexModelRow } from './rows'
import { type Condition, equalsAny } from './sql'
import type { IndexHandle } from './store'

export interface Descriptor extends Omit<IndexModelRow, 'descriptor_path'> {
  moduleReferences: string[]
}

export function listModels({ db }: IndexHandle): IndexModelRow[] {
  return db
    .prepare<[], IndexModelRow>(
      `SELECT name, module, descriptor_path, publisher, layer, display_name, version
       FROM models ORDER BY name, descriptor_path`,
    )
    .all()
}

/** One row for each stored reference, in the order of the descriptors. */
export function listModelReferences(index: IndexHandle): IndexModelReference[] {
  const modelsOf = new Map<string, string[]>()
  for (const { name, module } of listModels(index)) {
    const key = (module ?? name).toLowerCase()
    modelsOf.set(key, [...(modelsOf.get(key) ?? []), name])
  }
  return index.db
    .prepare<[], { model: string; referenced_module: string }>(
      `SELECT models.name AS model, referenced_module FROM model_references JOIN models USING (file_id)
       ORDER BY models.name, file_id, ordinal`,
    )
    .all()
    .map((row) => ({ ...row, referenced_models: modelsOf.get(row.referenced_module.toLowerCase()) ?? [] }))
}

/**
 * Returns the models that a model references directly or indirectly. A module without an installed model is listed
 * under its own name.
 */
export function modelReferenceClosure(
  references: readonly (Pick<IndexModelReference, 'model' | 'referenced_module'> &
    Partial<IndexModelReference>)[],
  model: string,
): string[] {
  const targets = new Map<string, string[]>()
  for (const reference of references) {
    const models = reference.referenced_models?.length
      ? reference.referenced_models
      : [reference.referenced_module]
    const key = reference.model.toLowerCase()
    targets.set(key, [...(targets.get(key) ?? []), ...models])
  }
  const reached = new Map<string, string>()
  const queue = [model]
  for (const name of queue) {
    for (const target of targets.get(name.toLowerCase()) ?? []) {
      if (reached.has(target.toLowerCase())) continue
      reached.set(target.toLowerCase(), target)
      queue.push(target)
    }
  }
  return [...reached.values()]
}

/** Microsoft's models are read-only. The name decides only where the descriptor names no publisher. */
export function isMicrosoftModel(model: string, publisher: string | null): boolean {
  return publisher?.trim() ? /microsoft/i.test(publisher) : /^application/i.test(model)
}

/**
 * A condition on the table alias `elements e` for the developer's own models. Searches run with it first: a file that was
 * saved a moment ago has the last place in the index, behind thousands of Microsoft's.
 */
export function inOwnModels(index: IndexHandle): Condition {
  const own = listModels(index).flatMap(({ name, publisher }) =>
    isMicrosoftModel(name, publisher) ? [] : name,
  )
  return equalsAny('e.model', own)
}

/**
 * The model that owns a file, from its path below the metadata root: a package folder may hold several models,
 * each in a folder of its own name. The names are those of all descriptors, in lower case.
 */
export function elementModelOfFile(
  path: string,
  descriptorModelNames: { has(name: string): boolean },
): string {
  const [first = '', second] = path.split(/[\\/]/).filter((segment) => segment !== '')
  return second !== undefined && descriptorModelNames.has(second.toLowerCase()) ? second : first
}

/**
 * Returns `elementModelOfFile` for the models with these descriptors. Only a package's own models have folders in it: an
 * older layout names a model's folder after its module, which can also be the name of a model in another package.
 */
export function createModelFinder(descriptorPaths: readonly string[]): (path: string) => string {
  const known = new Set(
    descriptorPaths.map((path) => {
      const [packageFolder, , file = ''] = path.toLowerCase().split('/')
      return `${packageFolder}/${file.replace(/\.xml$/, '')}`
    }),
  )
  return (path) => {
    const packageFolder = path.split(/[\\/]/).find(Boolean)?.toLowerCase()
    return elementModelOfFile(path, { has: (name) => known.has(`${packageFolder}/${name}`) })
  }
}

/** Parses a descriptor, or returns null if the text isn't one. The model is named after the file. */
export function readDescriptor(text: string, fileName: string): Descriptor | null {
  if (!/<AxModelInfo[\s>]/.test(text)) return null
  const field = (tag: string) => {
    const found = new RegExp(`<${tag}(?:\\s[^<>]*)?>([^<]*)</${tag}>`).exec(text)?.[1]
    return found ? plainText(found) : null
  }
  const references = /<ModuleReferences[\s>][\s\S]*?(?:<\/ModuleReferences>|$)/.exec(text)?.[0] ?? ''
  const version = ['VersionMajor', 'VersionMinor', 'VersionBuild', 'VersionRevision'].map(field)
  return {
    name: fileName.replace(/\.[^.]*$/, ''),
    module: field('ModelModule'),
    publisher: field('Publisher'),
    layer: field('Layer'),
    display_name: field('DisplayName'),
    version: version.filter((part) => part !== null).join('.') || null,
    moduleReferences: [...references.matchAll(/<(?:\w+:)?string(?:\s[^<>]*)?>([^<]+)</g)].map(
      ([, name = '']) => plainText(name),
    ),
  }
}
