/*
 * Tests the path from a project to a build: which package is built, when a build is refused, and
 * how element references become compiler flags or a sync scope. The build handler runs on stubs
 * that record the request it would send, while the two scope functions are pure and are called
 * directly.
 */
import { expect, test, vi } from 'vitest'
import type { HostBuildRequest } from '../build/build-service'
import { handleProjectBuild } from './project-build'
import { planProjectSyncScope, shapeElementScope } from './project-build-scope'

/**
 * Each item is a type and a name with a space between, such as `AxTable T`.
 */
const refs = (...items: string[]) =>
  items.map((item) => {
    const [axType = '', name = ''] = item.split(' ')
    return { axType, name, folder: '' }
  })

async function build(model: string | null, syncDbOnBuild = false, refused?: true, environment?: string) {
  const runBuild = vi.fn(async (_request: HostBuildRequest) => ({ refused }))
  const result = await handleProjectBuild({
    getContext: async () => (model === null ? null : { name: 'P', absPath: '/P.rnrproj', model }),
    readData: async () => ({ syncDbOnBuild, elements: refs('AxTable T') }),
    findOtherEnvironment: async () => environment,
    findPackage: async (name) => (name === 'Base' ? 'Suite' : undefined),
    listPackages: async () => [
      { name: 'Suite', modules: ['Foundation', 'Sales'] },
      { name: 'Sales', modules: [] },
      { name: 'Base', modules: [] },
    ],
    runBuild,
  })
  // Undefined if the handler refused before it called `runBuild`. Then `modules` and `project` are
  // undefined too, which `toEqual` treats as absent, so expecting only `result` also proves that
  // no build was requested.
  const request = runBuild.mock.calls[0]?.[0]
  return { result, modules: request?.modules, project: await request?.readProject?.() }
}

// `sales` matches a package folder before the module of that name in `Suite` is considered.
// `FOUNDATION` is only a module, so its package is built. ` Base ` is trimmed and found by
// descriptor, which wins over the folder named `Base`. `Unknown` matches nothing and is passed on
// as given.
test.each([
  ['sales', 'Sales', false, {}],
  ['FOUNDATION', 'Suite', true, { syncDatabase: true }],
  [' Base ', 'Suite', false, {}],
  ['Unknown', 'Unknown', false, {}],
])('a project of model %s builds the package %s', async (model, packageName, sync, options) => {
  expect(await build(model, sync)).toEqual({
    result: { ok: true },
    modules: [packageName],
    project: { ok: true, options, elements: { projectName: 'P', refs: refs('AxTable T') } },
  })
})

test('a build is refused without a project or model, in another environment, and while another one runs', async () => {
  const refusal = (text: string) => ({ ok: false, reason: expect.stringContaining(text) })
  expect(await build(null)).toEqual({ result: refusal('no active project') })
  expect(await build(' ')).toEqual({ result: refusal('"P" has no XppModel') })
  expect(await build('Sales', false, undefined, 'A')).toEqual({ result: refusal('belongs to "A"') })
  // Here `runBuild` was called and refused by itself, so the request exists and only the result is
  // compared.
  expect((await build('Sales', false, true)).result).toEqual(refusal('Cancel Build'))
})

test('supported elements become sorted compiler flags', () => {
  // The flags follow the compiler's order, not that of the references. The repeated `A` counts
  // among the three classes but appears once in the flag, while `a` and `A` differ and both stay.
  expect(shapeElementScope(refs('AxEnum E', 'AxClass A', 'AxClass a', 'AxClass A', 'AXTABLE T'))).toEqual({
    args: ['-tables=T', '-classes=a,A', '-enums'],
    counts: { tables: 1, classes: 3, queries: 0, forms: 0, enums: 1 },
    unsupported: [],
    widened: false,
  })
})

// In the second case three references are unsupported, but `AxView` is named once. In the last,
// the names join to almost 27,000 characters.
test.each([
  [refs(), 'the project has no elements'],
  [
    refs('AxTable T', 'AxView V', 'AxMap M', 'AxView W'),
    '3 project element(s) of type(s) AxMap, AxView cannot',
  ],
  [
    refs(...Array.from({ length: 1000 }, (_, index) => `AxClass FleetVehicleMaintenance${index}`)),
    "the names of the project's 1000 elements are too long for a command line",
  ],
])('the compile widens to the model: %#', (elements, reason) => {
  expect(shapeElementScope(elements)).toMatchObject({
    args: [],
    widened: true,
    reason: expect.stringContaining(reason),
  })
})

test('the sync covers what the database is made from', () => {
  expect(planProjectSyncScope(refs('AxClass C')).kind).toBe('none')
  // Types match in any case, and the repeated `B` is listed once.
  expect(
    planProjectSyncScope(refs('AxTable B', 'axtable a', 'AxTable B', 'AxTableExtension T.X')),
  ).toMatchObject({
    kind: 'partial',
    scope: { tables: ['a', 'B'], views: [], tableExtensions: ['T.X'] },
  })
  const elements = ['AxView V', 'AxDataEntityView E', 'AxViewExtension V.X', 'AxDataEntityViewExtension F.X']
  // An extension of a view is synchronized through its base view: `V.X` becomes `V`, which merges
  // with the view itself, and `F.X` adds `F` although the project doesn't contain that view.
  expect(planProjectSyncScope(refs('AxClass C', ...elements))).toEqual({
    kind: 'partial',
    scope: {
      scope: 'project',
      tables: [],
      views: ['E', 'F', 'V'],
      tableExtensions: [],
      elements: elements.map((element) => {
        // The scope keeps the type and name of a reference but drops its folder, and the class is
        // left out.
        const [axType, name] = element.split(' ')
        return { axType, name }
      }),
    },
  })
})
