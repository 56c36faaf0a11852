import { setImmediate } from 'node:timers/promises'
import { includesName, moduleOf, sameName } from '@tarn-forge/common/model-rules'
import type { ModelRecord, ModelReferenceEdge, ModelReferenceGraph } from './channels'

/** Lookups over the references of one scan. All names are case-insensitive. */
export interface ReferenceIndex {
  /**
   * Returns the names of the models that reference this model's module, sorted. A reference covers all models of a
   * module; those of the same module don't count.
   */
  dependentsOf(model: ModelRecord): string[]
  /** Returns the name of the first model with this module, or the module itself if there is none. */
  ownerOf(module: string): string
  edgesOf(model: ModelRecord): ModelReferenceEdge[]
  /** Returns the module name to store for a model or module name, with a warning if nothing installed matches. */
  resolveReference(reference: string): { module: string; warning?: string }
  /**
   * Returns the modules that a module references directly or indirectly, nearest first. It includes modules that
   * aren't installed, and the module itself only if it is part of a cycle.
   */
  moduleClosure(module: string): string[]
  /** Returns why the model must not reference the module, or undefined if it may. */
  cycleRefusal(model: Pick<ModelRecord, 'name' | 'module'>, module: string): string | undefined
}

interface ModuleNode {
  /** The first spelling found. */
  name: string
  owner?: ModelRecord
  references: Set<ModuleNode>
  closure?: string[]
}

export function indexReferences(models: readonly ModelRecord[]): ReferenceIndex {
  const modelsByName = new Map<string, ModelRecord>()
  const modules = new Map<string, ModuleNode>()
  for (const model of models) {
    const node = moduleNode(moduleOf(model))
    node.owner ??= model
    // A module is compiled as a whole, so it has the references of all of its models.
    for (const reference of model.moduleReferences) node.references.add(moduleNode(reference))
    const key = model.name.toLowerCase()
    if (!modelsByName.has(key)) modelsByName.set(key, model)
  }
  /** By module in lower case; computed when first needed. */
  let dependents: Map<string, Set<string>> | undefined

  function moduleNode(name: string): ModuleNode {
    const key = name.toLowerCase()
    let node = modules.get(key)
    if (!node) {
      node = { name, references: new Set() }
      modules.set(key, node)
    }
    return node
  }

  function moduleClosure(module: string): string[] {
    const start = modules.get(module.toLowerCase())
    if (!start) return []
    start.closure ??= reachableFrom(start)
    return start.closure
  }

  /** References name modules. Some descriptors have the name of a model instead. */
  function targetOf(reference: string): ModelRecord | undefined {
    const key = reference.toLowerCase()
    return modules.get(key)?.owner ?? modelsByName.get(key)
  }

  function findDependents() {
    const found = new Map<string, Set<string>>()
    for (const model of models) {
      for (const reference of model.moduleReferences) {
        const target = targetOf(reference)
        if (!target || sameName(moduleOf(target), moduleOf(model))) continue
        const module = moduleOf(target).toLowerCase()
        found.set(module, (found.get(module) ?? new Set()).add(model.name))
      }
    }
    return found
  }

  return {
    dependentsOf(model) {
      dependents ??= findDependents()
      return [...(dependents.get(moduleOf(model).toLowerCase()) ?? [])].sort()
    },
    moduleClosure,
    ownerOf: (module) => modules.get(module.toLowerCase())?.owner?.name ?? module,
    edgesOf: ({ name, moduleReferences }) =>
      moduleReferences.map((referencedModule) => {
        const referencedModel = targetOf(referencedModule)?.name ?? null
        return { model: name, referencedModule, referencedModel, dangling: referencedModel === null }
      }),
    resolveReference(reference) {
      const target = targetOf(reference)
      if (target) return { module: moduleOf(target) }
      const warning = `reference "${reference}" does not match an installed model — it will be a dangling reference`
      return { module: reference, warning }
    },
    cycleRefusal(model, module) {
      const own = moduleOf(model)
      if (sameName(module, own))
        return sameName(model.name, own)
          ? `a model cannot reference itself ("${own}")`
          : `model "${model.name}" is in the package "${own}" itself and needs no reference to it`
      if (!includesName(moduleClosure(module), own)) return undefined
      return `adding a reference to "${module}" would create a dependency cycle — "${module}" already (transitively) references "${own}"`
    },
  }
}

export async function buildReferenceGraph(models: ModelRecord[]): Promise<ModelReferenceGraph> {
  const index = indexReferences(models)
  const edges = models.flatMap(index.edgesOf)
  const referencedBy = new Map<string, string[]>()
  for (const model of models) {
    const dependents = index.dependentsOf(model)
    if (dependents.length > 0) referencedBy.set(model.name, dependents)
  }
  const closures = new Map<string, string[]>()
  for (const model of models) {
    // Computing hundreds of closures at once would block the host for longer than a frame.
    await setImmediate()
    closures.set(model.name, index.moduleClosure(moduleOf(model)))
  }
  return {
    models,
    edges,
    referencedBy: Object.fromEntries(referencedBy),
    closures: Object.fromEntries(closures),
  }
}

function reachableFrom(start: ModuleNode): string[] {
  const reached = new Set(start.references)
  // Iterating a set also visits the entries added meanwhile, which makes this a breadth-first search.
  for (const node of reached) for (const reference of node.references) reached.add(reference)
  return [...reached].map(({ name }) => name)
}
