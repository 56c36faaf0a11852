/*
 * Runs `orderBuildUnits` on small graphs, one per table row, and compares the order, the added
 * packages and the note. The rows share one assertion, which joins the names with spaces, so
 * spelling and position both matter. Most graphs come from a helper that turns a compact record
 * into models and references.
 */
import { expect, test } from 'vitest'
import { type BuildModelGraph, type BuildOrderRequest, orderBuildUnits } from './build-order'

/** Keys are "Package" or "Package/Model"; values are the referenced modules. */
function graph(references: Record<string, string[]>): BuildModelGraph {
  const models = Object.entries(references).map(([path, modules]) => {
    // `P/P2` gives model `P2` in package `P`; a plain `A` names both the package and its model.
    const [module = '', name = module] = path.split('/')
    return { name, module, descriptorPath: `${module}\\Descriptor\\${name}.xml`, modules }
  })
  // References carry only the model's name, so two packages in one graph must not share a model
  // name.
  return {
    models,
    references: models.flatMap(({ name, modules }) =>
      modules.map((referencedModule) => ({ model: name, referencedModule })),
    ),
  }
}

/**
 * Covers three edge cases: `c` must match `C`, `Missing` has no node and is dropped, and the
 * reference of `C` to itself must not block it.
 */
const chain = graph({ A: ['B'], B: ['c', 'Missing'], C: ['C'] })
/**
 * `P1` comes first and represents the folder `P`, so the reference to `Q` is found only if the
 * models of a package are combined.
 */
const twoModels = graph({ 'P/P1': [], 'P/P2': ['Q'], Q: [] })

// After the title and request come the expected order, the additions in the order they were found,
// and the note. In the cycle row `C` waits for `A`, and `A` and `B` wait for each other, so only
// `X` is placed and the rest follow as requested.
test.each<[string, BuildOrderRequest, string, string?, string?]>([
  [
    'whole layers are placed in requested order',
    { ...graph({ A: ['B'], B: [], C: [] }), requested: ['A', 'B', 'C'] },
    'B C A',
  ],
  ['references outside the request are ignored', { ...chain, requested: ['A', 'C'] }, 'A C'],
  ['spelling and duplicates are kept', { ...chain, requested: ['a', 'b', 'a'] }, 'b a a'],
  ['the closure is added', { ...chain, requested: ['A'], includeReferenced: true }, 'C B A', 'B C'],
  [
    'unavailable folders are not added',
    { ...chain, requested: ['A'], includeReferenced: true, availableFolders: ['a', 'b'] },
    'B A',
    'B',
  ],
  [
    "Microsoft's packages are only built on request",
    {
      ...chain,
      models: chain.models.map((node) => ({ ...node, microsoft: node.name !== 'A' })),
      requested: ['A', 'C'],
      includeReferenced: true,
    },
    'A C',
  ],
  ["a second model's references order its package", { ...twoModels, requested: ['P', 'Q'] }, 'Q P'],
  [
    "a second model's references extend the closure",
    { ...twoModels, requested: ['P'], includeReferenced: true },
    'Q P',
    'Q',
  ],
  ['an empty graph keeps the order without a note', { ...graph({}), requested: ['B', 'A'] }, 'B A'],
  [
    'cycles and unknown packages are noted',
    { ...graph({ A: ['B'], B: ['A'], C: ['A'] }), requested: ['C', 'A', 'B', 'X'] },
    'X C A B',
    '',
    'dependency cycle detected among C, A, B — using requested order for those; no descriptor data for X — kept in requested order',
  ],
])('%s', (_name, request, ...[ordered, added = '', note = null]) => {
  const result = orderBuildUnits(request)
  expect([result.ordered.join(' '), result.addedFromClosure.join(' '), result.note]).toEqual([
    ordered,
    added,
    note,
  ])
})
