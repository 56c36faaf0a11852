import type { BuildOrderResult } from './channels'

export interface BuildModelNode {
  name: string
  module: string | null
  /** Relative to the metadata root, so its first segment is the package folder. */
  descriptorPath: string | null
  /** Microsoft's packages come compiled. */
  microsoft?: boolean
}

export interface BuildModelGraph {
  models: readonly BuildModelNode[]
  references: readonly { model: string; referencedModule: string }[]
}

export interface BuildOrderRequest extends BuildModelGraph {
  /** Package names. Their order is kept wherever references don't decide. */
  requested: readonly string[]
  /** Adds the packages that the requested ones reference, transitively, except Microsoft's. */
  includeReferenced?: boolean
  /** Limits the added packages to these; absent or empty means no limit. */
  availableFolders?: readonly string[]
}

/** Orders packages so that each is built after those it references. Names are compared case-insensitively. */
export function orderBuildUnits(request: BuildOrderRequest): BuildOrderResult {
  const { requested, models, includeReferenced, availableFolders = [] } = request
  const { nodes, targetsOf } = indexGraph(request)
  const units = [...requested]
  const included = new Set(units.map(keyOf))

  if (includeReferenced) {
    const available = new Set(availableFolders.map(keyOf))
    // The loop also visits the units that it appends.
    for (const unit of units) {
      for (const target of targetsOf(unit)) {
        if (included.has(target) || (available.size > 0 && !available.has(target))) continue
        const node = nodes.get(target)!
        if (node.microsoft) continue
        included.add(target)
        units.push(folderOf(node) ?? node.name)
      }
    }
  }

  const { sorted, blocked } = sortInLayers(units, (unit) =>
    targetsOf(unit).filter((target) => target !== keyOf(unit) && included.has(target)),
  )
  const unknown = models.length > 0 ? requested.filter((name) => !nodes.has(keyOf(name))) : []
  const notes: string[] = []
  if (blocked.length > 0)
    notes.push(`dependency cycle detected among ${blocked.join(', ')} — using requested order for those`)
  if (unknown.length > 0) notes.push(`no descriptor data for ${unknown.join(', ')} — kept in requested order`)
  return {
    ordered: [...sorted, ...blocked],
    addedFromClosure: units.slice(requested.length),
    note: notes.join('; ') || null,
  }
}

const keyOf = (name: string) => name.toLowerCase()

function folderOf({ descriptorPath }: BuildModelNode): string | null {
  return descriptorPath?.split(/[\\/]/)[0] || null
}

function indexGraph({ models, references }: BuildModelGraph) {
  /** By package folder, and by model name where no folder has that name. */
  const nodes = new Map<string, BuildModelNode>()
  for (const node of models) setIfAbsent(nodes, folderOf(node), node)
  for (const node of models) setIfAbsent(nodes, node.name, node)

  /** From a module or model name to a key of `nodes`. */
  const targets = new Map<string, string>()
  for (const [key, node] of nodes) {
    setIfAbsent(targets, node.module, key)
    setIfAbsent(targets, node.name, key)
  }
  for (const key of nodes.keys()) setIfAbsent(targets, key, key)

  // A package is compiled as a whole, so it has the references of all of its models.
  const packageOf = (node: BuildModelNode) => keyOf(folderOf(node) ?? node.name)
  const targetsByPackage = new Map(models.map((node) => [packageOf(node), new Set<string>()]))
  const packagesByModel = new Map(models.map((node): [string, string[]] => [keyOf(node.name), []]))
  for (const node of models) packagesByModel.get(keyOf(node.name))?.push(packageOf(node))
  for (const { model, referencedModule } of references) {
    const target = targets.get(keyOf(referencedModule))
    if (target === undefined) continue
    for (const name of packagesByModel.get(keyOf(model)) ?? []) targetsByPackage.get(name)?.add(target)
  }

  return {
    nodes,
    /** Returns the keys of the nodes that the unit references. */
    targetsOf(unit: string): string[] {
      const node = nodes.get(keyOf(unit))
      return node ? [...(targetsByPackage.get(packageOf(node)) ?? [])] : []
    },
  }
}

function setIfAbsent<T>(map: Map<string, T>, name: string | null, value: T) {
  if (name !== null && !map.has(keyOf(name))) map.set(keyOf(name), value)
}

/** Each pass places every unit whose dependencies are placed. `blocked` are the cycles and what depends on them. */
function sortInLayers(units: string[], dependenciesOf: (unit: string) => string[]) {
  const entries = units.map((name, position) => ({ name, position, waitsFor: new Set(dependenciesOf(name)) }))
  const dependents = new Map(units.map((name): [string, typeof entries] => [keyOf(name), []]))
  for (const entry of entries) for (const key of entry.waitsFor) dependents.get(key)?.push(entry)

  const sorted: string[] = []
  let layer = entries.filter(({ waitsFor }) => waitsFor.size === 0)
  while (layer.length > 0) {
    const nextLayer: typeof entries = []
    for (const { name } of layer) {
      sorted.push(name)
      const key = keyOf(name)
      for (const dependent of dependents.get(key) ?? []) {
        if (dependent.waitsFor.delete(key) && dependent.waitsFor.size === 0) nextLayer.push(dependent)
      }
    }
    layer = nextLayer.sort((a, b) => a.position - b.position)
  }
  return { sorted, blocked: entries.filter(({ waitsFor }) => waitsFor.size > 0).map(({ name }) => name) }
}
