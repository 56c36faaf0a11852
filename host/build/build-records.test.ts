/*
 * Checks the build records against real files in temporary folders, with no compiler involved: a
 * compile is a `begin`, an assembly written with a chosen time, and an `end`. `setUp` makes one
 * small package, and its helpers ask about it through a new instance per call, so what one step
 * knows of an earlier one has to come from the files on disk. The tests change sources, links or
 * output between those steps, then look at the reason that `findOutdated` gives and at whether
 * `begin` allows an incremental compile. File times are small numbers of seconds, so their order
 * can be read off the test, while the code under test compares milliseconds.
 */
import {
  lutimesSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { describe, expect, test } from 'vitest'
import { type CompiledPart, type CompileEnd, createBuildRecords, type PackagePart } from './build-records'

const SUCCESS: CompileEnd = { exitCode: 0, errors: 0 }
/**
 * Paths are package, model, type folder and file. The messages leave out the package, so this one
 * appears as `Fleet/AxTable/Car.xml`.
 */
const TABLE = 'Fleet/Fleet/AxTable/Car.xml'
const CLASS = 'Fleet/Fleet/AxClass/Run.xml'
/**
 * The name has to begin with `Dynamics.AX.`: if such files exist, they alone decide the time of
 * the output, and other files in `bin` don't count.
 */
const ASSEMBLY = 'Fleet/bin/Dynamics.AX.Fleet.dll'
/**
 * The lower case is deliberate input: elements are matched to files without regard to case, so
 * `car` has to select `Car.xml`.
 */
const onlyTable = { elements: [{ axType: 'AxTable', name: 'car' }] }
const onlyClass = { elements: [{ axType: 'AxClass', name: 'Run' }] }

/** A package that another program has built. */
function setUp() {
  const root = tempFolder()
  // This subfolder doesn't exist yet. Writing the first record has to create it.
  const recordFolder = join(tempFolder(), 'records')
  function write(path: string, time: number) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), '')
    // `utimesSync` takes seconds, but the records hold `mtimeMs`. A time of 1000 here is 1_000_000
    // in a record or in `builtSince`.
    utimesSync(join(root, path), time, time)
  }
  // Sources and assembly get the same time. Without a record, a source counts as compiled if it
  // isn't newer than the output, so equal times make a package that is up to date.
  for (const path of [TABLE, CLASS, ASSEMBLY]) write(path, 1000)

  const part = (fields: Partial<PackagePart>): PackagePart => ({
    folders: { sources: root, compiled: root },
    module: 'Fleet',
    ...fields,
  })
  // Each call has an instance of its own, as after a restart.
  const begin = (fields: Partial<PackagePart> = {}, signal = new AbortController().signal) =>
    createBuildRecords(recordFolder).begin(part(fields), signal)
  return {
    root,
    recordFolder,
    write,
    begin,
    /** A compile that writes an assembly of that time. */
    async compile(assemblyTime: number, fields: Partial<PackagePart> = {}, end = SUCCESS) {
      // The order matters: `begin` reads the sources and the old output time before the assembly
      // changes, and `end` stores the time of the assembly that it then finds. An assembly written
      // after `end` would look like another program's build.
      const compile = await begin(fields)
      write(ASSEMBLY, assemblyTime)
      await compile.end(end)
      return compile
    },
    outdated: (fields: Partial<PackagePart> = {}) =>
      createBuildRecords(recordFolder).findOutdated(part(fields)),
  }
}

function linkFolder(target: string, path: string, time: number) {
  // Creating a link fails if something is already at its path, so the folder or the earlier link
  // has to go first.
  removePathSync(path)
  symlinkSync(target, path, 'junction')
  // Sets the time of the link itself, not of the folder it leads to. The tests need this to place
  // the moment of linking before or after a build.
  lutimesSync(path, time, time)
}

/**
 * The order of the paths counts: changed sources come first, then deleted ones with `, deleted`
 * after the path. Give at most three, because a message names three and sums up the rest.
 */
const staleBecauseOf = (...paths: string[]) =>
  expect.stringContaining(
    `stale — ${paths.length} source file(s) changed since they were compiled (${paths.join('; ')})`,
  )

test('a project build counts for the elements that it compiled, and only for them', async () => {
  const { write, compile, outdated } = setUp()
  expect(await outdated()).toBeNull()
  write(TABLE, 2000)
  write(CLASS, 2000)
  // There is no record yet, so the table is judged by time: 2000 is newer than the old assembly's
  // 1000, and it isn't recorded as compiled. The new assembly's 3000 must not hide that.
  await compile(3000, onlyClass)
  expect(await outdated()).toEqual(staleBecauseOf('Fleet/AxTable/Car.xml'))
  expect(await outdated(onlyClass)).toBeNull()
  await compile(4000, onlyTable)
  expect(await outdated()).toBeNull()

  // A failed project compile removes just its own elements from the record. The class keeps its
  // compiled version from the compile at 3000, so the table alone is stale.
  await compile(5000, onlyTable, { exitCode: 255, errors: 1 })
  expect(await outdated()).toEqual(staleBecauseOf('Fleet/AxTable/Car.xml'))
})

test.each<[string, CompileEnd]>([
  ['cancelled', { exitCode: -1, errors: 0 }],
  ['failed on Windows', { exitCode: -1, errors: 2 }],
])("after a project's compile was %s, the next one is enough", async (_name, end) => {
  const { compile, outdated } = setUp()
  // For a compile of some elements, the record gets no problem that covers the whole package. That
  // is why a second project compile can repair it, where a whole build that was stopped would
  // leave "has not finished".
  await compile(2000, onlyTable, end)
  expect(await outdated()).toEqual(staleBecauseOf('Fleet/AxTable/Car.xml'))
  await compile(3000, onlyTable)
  expect(await outdated()).toBeNull()
})

test('what is saved or deleted during a build is no reason to refuse the steps after it', async () => {
  const { root, write, begin, outdated } = setUp()
  // In milliseconds, this lies between the first sources at 1000 seconds and the change at 2000
  // seconds.
  const builtSince = 1_500_000
  const compile = await begin()
  write(ASSEMBLY, 2000)
  write(TABLE, 2000)
  removePathSync(join(root, CLASS))
  await compile.end(SUCCESS)
  // The table's 2_000_000 isn't before 1_500_000, so it is ignored, and with `builtSince` deleted
  // sources aren't listed at all. The next line asks without it and gets both.
  expect(await outdated({ builtSince })).toBeNull()
  expect(await outdated()).toEqual(staleBecauseOf('Fleet/AxTable/Car.xml', 'Fleet/AxClass/Run.xml, deleted'))
})

test('before an incremental compile, only what was saved during the last one gets the present time', async () => {
  const { root, write, begin, compile, outdated } = setUp()
  const running = await begin()
  // Saved after `begin` read the sources, but older than the assembly that follows. The record
  // keeps the version of 1000, while a compiler that goes by times would take 1500 against 2000 as
  // already compiled.
  write(CLASS, 1500)
  write(ASSEMBLY, 2000)
  await running.end(SUCCESS)
  write('Fleet/Fleet/AxClass/New.xml', 2500)
  const startedAt = Date.now()
  // The class is renewed because its 1500 differs from the recorded 1000 and isn't newer than the
  // output's 2000. The table equals its recorded time, and the new class at 2500 is newer than the
  // output anyway, so both keep their times.
  expect((await compile(3000, { incremental: true })).allowsIncremental).toBe(true)
  // The one millisecond allows for rounding in the file times.
  expect(statSync(join(root, CLASS)).mtimeMs).toBeGreaterThanOrEqual(startedAt - 1)
  expect(statSync(join(root, TABLE)).mtimeMs).toBe(1_000_000)
  expect(statSync(join(root, 'Fleet/Fleet/AxClass/New.xml')).mtimeMs).toBe(2_500_000)
  // The class is now far newer than the assembly's 3000. It is still up to date, because a record
  // compares the times of sources for equality, and the renewed time was read back into it.
  expect(await outdated()).toBeNull()
})

test.each<[string, CompileEnd, string | null]>([
  ['succeeded', SUCCESS, null],
  ['exited with 1 but without errors', { exitCode: 1, errors: 0 }, null],
  ['failed', { exitCode: 255, errors: 2 }, 'FAILED with 2 error(s)'],
  ['failed on Windows', { exitCode: -1, errors: 2 }, 'FAILED with 2 error(s)'],
  ['was cancelled', { exitCode: -1, errors: 0 }, 'has not finished'],
  ['asked for a full one', { ...SUCCESS, asksForFullCompile: true }, 'asked for a full build'],
])('a compile that %s decides about the output and the next compile', async (_name, end, problem) => {
  const { compile, outdated } = setUp()
  // The first compile has no record to build on, so it has to be a full one whatever its end.
  expect((await compile(2000, {}, end)).allowsIncremental).toBe(false)
  expect(await outdated()).toEqual(problem && expect.stringContaining(problem))
  // Compares the object itself, so this is true for the first row alone. Exit code 1 without
  // errors gives usable output, but still requires a full compile next time.
  expect((await compile(3000)).allowsIncremental).toBe(end === SUCCESS)
  expect(await outdated()).toBeNull()
})

test('a compile that never ended leaves unfinished output until another program builds the package', async () => {
  const { begin, write, outdated } = setUp()
  // With a signal that is already aborted, neither `begin` nor `end` writes a record, so the
  // package is still judged by its file times.
  await (await begin({}, AbortSignal.abort())).end({ exitCode: -1, errors: 0 })
  expect(await outdated()).toBeNull()
  // Never ended on purpose, as if the application had been killed. What stays on disk is the
  // record that `begin` writes in advance.
  await begin()
  write(ASSEMBLY, 2000)
  expect(await outdated()).toContain('has not finished')
  // Such a record holds while the output is at most 6 seconds newer than the record file. A minute
  // ahead is well beyond that, so the output counts as a later build by another program.
  write(ASSEMBLY, Date.now() / 1000 + 60)
  expect(await outdated()).toBeNull()
})

test.each<[string, (root: string, write: (path: string, time: number) => void) => void, string[]]>([
  ['a source restored from a backup', (_root, write) => write(TABLE, 500), ['Fleet/AxTable/Car.xml']],
  [
    'one class deleted and another added',
    (root, write) => {
      removePathSync(join(root, CLASS))
      write('Fleet/Fleet/AxClass/New.xml', 500)
    },
    ['Fleet/AxClass/New.xml', 'Fleet/AxClass/Run.xml, deleted'],
  ],
  [
    'changes that need no compile',
    (_root, write) => {
      // All are written with 9000, newer than the output's 2000, so their place or type must
      // exclude them, not their age. `bin/Other.dll` also must not change the output time, or the
      // record would no longer hold and an incremental compile would be refused.
      for (const path of [
        'Reports/R.xml',
        'resources/R.xml',
        'XppMetadata/Fleet/AxClass/Run.xml',
        'Descriptor/Fleet.xml',
        'BuildResult.xml',
        'Fleet/AxClass/notes.txt',
        'Fleet/AxLabelFile/LabelResources/de/F.de.label.txt',
        'bin/Other.dll',
      ])
        write(`Fleet/${path}`, 9000)
    },
    [],
  ],
])('%s', async (_name, change, changed) => {
  const { root, write, compile, outdated, begin } = setUp()
  await compile(2000)
  change(root, write)
  expect(await outdated()).toEqual(changed.length > 0 ? staleBecauseOf(...changed) : null)
  // Takes the path in front of `, deleted` and drops entries without it: `Fleet/AxClass/Run.xml,
  // deleted` gives `Fleet/AxClass/Run.xml`.
  const deleted = changed.flatMap((path) => path.match(/.*(?=, deleted)/) ?? [])
  // A changed or added source can be compiled incrementally. A deleted one can't, as its compiled
  // code would stay in the output.
  expect(await begin()).toMatchObject({ allowsIncremental: deleted.length === 0, deleted })
})

test('linked package and model folders count, deeper links do not', async () => {
  const { root, write, compile, outdated } = setUp()
  const repository = tempFolder({ 'Model/AxClass/Linked.xml': '', 'Types/Deeper.xml': '' })
  symlinkSync(join(repository, 'Model'), join(root, 'Fleet/Linked'), 'junction')
  symlinkSync(join(repository, 'Types'), join(root, 'Fleet/Fleet/AxView'), 'junction')
  // Moves the whole package out of the root and links it back, so the sources and the output are
  // both reached through a link from here on.
  renameSync(join(root, 'Fleet'), join(repository, 'Fleet'))
  symlinkSync(join(repository, 'Fleet'), join(root, 'Fleet'), 'junction')
  await compile(2000)
  expect(await outdated()).toBeNull()
  write('Fleet/Linked/AxClass/Linked.xml', 3000)
  write('Fleet/Fleet/AxView/Deeper.xml', 3000)
  expect(await outdated()).toEqual(staleBecauseOf('Linked/AxClass/Linked.xml'))
})

describe("with two customers' packages of the same name", () => {
  /** The customers' sources have the same paths, and are older than any output. */
  function setUpCustomers() {
    const { root: store, write, compile, outdated } = setUp()
    const customers = tempFolder({
      'A/Fleet/Fleet/AxClass/Run.xml': 'A',
      'A/Fleet/Fleet/AxLabelFile/LabelResources/de/F.de.label.txt': 'Car=Auto',
      'B/Fleet/Fleet/AxClass/Run.xml': 'B',
    })
    // Both classes get the same time, so times can't tell the customers apart. Just the folder
    // that a model was compiled from can.
    for (const owner of ['A', 'B']) utimesSync(join(customers, owner, CLASS), 500, 500)
    return {
      store,
      write,
      compile,
      outdated,
      /** Without these fields, the sources in the package store are open. */
      open: (owner: 'A' | 'B') => ({ folders: { sources: join(customers, owner), compiled: store } }),
      /** Replaces the model in the store by a link to the customer's. */
      link: (owner: 'A' | 'B', time = 500) =>
        linkFolder(join(customers, owner, 'Fleet/Fleet'), join(store, 'Fleet/Fleet'), time),
      // Changes the assembly without `begin` or `end`. The stored output time then no longer
      // matches, which is how a build by another program is recognized.
      compileElsewhere: (time: number) => write(ASSEMBLY, time),
    }
  }
  type Customers = ReturnType<typeof setUpCustomers>

  /** Each arranges the output, and returns which sources are then open. The reason is null if the output is theirs. */
  test.each<
    [output: string, reason: RegExp | null, arrange: (customers: Customers) => Promise<Partial<PackagePart>>]
  >([
    [
      'compiled here from the open folder',
      null,
      async ({ open, compile }) => {
        await compile(2000, open('A'))
        return open('A')
      },
    ],
    [
      'compiled here from another folder',
      /compiled from .*\WA\W.*, not from .*\WB\W/,
      async ({ open, compile }) => {
        // In the pattern, `\WA\W` finds `A` as a whole folder name with either kind of path
        // separator.
        await compile(2000, open('A'))
        return open('B')
      },
    ],
    [
      'compiled here from another folder, with errors',
      /FAILED with 1 error/,
      async ({ open, compile }) => {
        // The failure is reported before the origin is considered, so the message names the errors
        // although the folder differs too.
        await compile(2000, open('A'), { exitCode: 255, errors: 1 })
        return open('B')
      },
    ],
    [
      'compiled here from another folder with the same linked model',
      /1 source file\(s\) changed/,
      async ({ open, link, write, compile }) => {
        link('A')
        await compile(2000)
        // Writes through the link into A's own folder. Output and open folder therefore share one
        // model, and the change is a plain stale source, not another origin.
        write(CLASS, 2500)
        return open('A')
      },
    ],
    [
      'compiled here before the model was linked to the same place again',
      null,
      async ({ link, compile }) => {
        link('A')
        await compile(2000)
        // The link is newer than the output, but the record is still valid, so what counts is
        // where the model leads, not when it was linked.
        link('A', 2500)
        return {}
      },
    ],
    [
      'compiled here before the model was linked to another place',
      /compiled from .*\WA\W.*, not from .*\WB\W/,
      async ({ link, compile }) => {
        link('A')
        await compile(2000)
        link('B', 2500)
        return {}
      },
    ],
    [
      'that does not exist yet',
      /its labels have never been compiled/,
      async ({ open }) => ({ ...open('A'), part: 'labels' }),
    ],
    [
      'compiled by another program from other sources in the store',
      /compiled from .*, not from .*\WA\WFleet/,
      async ({ open }) => open('A'),
    ],
    [
      'compiled by another program without a model that the open folder has',
      /compiled from .*, not from .*\WAdded/,
      async ({ open, link }) => {
        link('A')
        const { folders } = open('A')
        // The link covers the model `Fleet` alone, so the store has no `Added`. At 500 the new
        // class is older than the output and would pass as compiled if its time decided.
        const added = join(folders.sources, 'Fleet/Added/AxClass/New.xml')
        mkdirSync(dirname(added), { recursive: true })
        writeFileSync(added, '')
        utimesSync(added, 500, 500)
        return { folders }
      },
    ],
    [
      'compiled by another program from the same linked model in the store',
      /1 source file\(s\) changed/,
      async ({ open, link, write }) => {
        link('A')
        write(CLASS, 2500)
        return open('A')
      },
    ],
    [
      'compiled by another program into a store without sources',
      null,
      async ({ open, store }) => {
        removePathSync(join(store, 'Fleet/Fleet'))
        return open('A')
      },
    ],
    [
      'of a package that came compiled',
      null,
      async ({ open }) => {
        const part = open('A')
        // A's label file is all that remains in the open folder. That is no source of code, so
        // there is nothing to compare with the output.
        removePathSync(join(part.folders.sources, CLASS))
        return part
      },
    ],
    [
      'compiled by another program before the model was linked to another place',
      /compiled before its model Fleet was linked/,
      async ({ link, compileElsewhere }) => {
        link('A')
        compileElsewhere(2000)
        link('B', 2500)
        return {}
      },
    ],
    [
      'compiled by another program after the model was linked to another place',
      null,
      async ({ link, compile, compileElsewhere }) => {
        link('A')
        await compile(2000)
        // The link at 2500 lies between the compile here at 2000 and the other build at 3000, so
        // that build has already used B. The old record's folder of A must not count against it.
        link('B', 2500)
        compileElsewhere(3000)
        return {}
      },
    ],
    [
      'compiled by another program after the store was linked to another place than the open folder',
      /compiled from .*\WB\W.*, not from .*\WA\W/,
      async ({ open, link, compile, compileElsewhere }) => {
        link('A')
        await compile(2000)
        link('B', 2500)
        compileElsewhere(3000)
        return open('A')
      },
    ],
    [
      'compiled by another program before an older link took the place of the model',
      /compiled from .*, not from/,
      async ({ link, compile, compileElsewhere }) => {
        await compile(2000)
        compileElsewhere(3000)
        // This link has the default time 500, older than both builds, so its time doesn't show
        // that the model was replaced. The folder in the former record does, and a build that may
        // be unneeded is preferred.
        link('B')
        return {}
      },
    ],
    [
      'compiled by another program after the first model was added',
      null,
      async ({ store, write, compile, compileElsewhere }) => {
        removePathSync(join(store, 'Fleet/Fleet'))
        await compile(2000)
        write(CLASS, 2500)
        compileElsewhere(3000)
        return {}
      },
    ],
    [
      'compiled by another program after a model was added',
      null,
      async ({ write, compile, compileElsewhere }) => {
        await compile(2000)
        write('Fleet/Added/AxClass/New.xml', 2500)
        compileElsewhere(3000)
        return {}
      },
    ],
    [
      'compiled by another program from the store, after a compile here from another folder',
      null,
      async ({ open, link, compile, compileElsewhere }) => {
        link('A')
        // This record was compiled from B's folder, not from the store, so it says nothing about
        // what the later build took from the store. The store's link to A decides.
        await compile(2000, open('B'))
        compileElsewhere(3000)
        return open('A')
      },
    ],
    [
      'compiled by another program after a failed compile here, with another folder open since',
      /compiled from .*\WA\W.*, not from .*\WB\W/,
      async ({ open, store, compile, compileElsewhere }) => {
        removePathSync(join(store, 'Fleet/Fleet'))
        // The failure belongs to output that has since been replaced, so it must not be reported.
        // The record's folders still matter, because the store has no sources that could show the
        // origin.
        await compile(2000, open('A'), { exitCode: 255, errors: 1 })
        compileElsewhere(3000)
        return open('B')
      },
    ],
    [
      'compiled by another program after a compile here of a package with other models',
      /compiled from .*\WA\W.*, not from .*\WB\W/,
      async ({ open, store, compile, compileElsewhere }) => {
        removePathSync(join(store, 'Fleet/Fleet'))
        await compile(2000, open('A'))
        compileElsewhere(3000)
        const { folders } = open('B')
        renameSync(join(folders.sources, 'Fleet/Fleet'), join(folders.sources, 'Fleet/FleetOfB'))
        return { folders }
      },
    ],
    [
      'with labels that the open folder lacks',
      /compiled from .*\WA\W.*, not from .*\WB\W/,
      async ({ open, store, write, compile }) => {
        removePathSync(join(store, 'Fleet/Fleet'))
        // The helper writes an assembly but nothing in `Resources`, so this record has the output
        // time 0. The file written next makes it another program's output.
        await compile(2000, { ...open('A'), part: 'labels' })
        write('Fleet/Resources/Fleet.dll', 3000)
        // B has no labels that could be out of date. The difference shows up as A's label file,
        // which is in the output and missing in B.
        return { ...open('B'), part: 'labels' }
      },
    ],
  ])('output %s', async (_output, reason, arrange) => {
    const customers = setUpCustomers()
    const open = await arrange(customers)
    expect(await customers.outdated(open)).toEqual(reason && expect.stringMatching(reason))
    if (!reason) return
    // Whatever made the output unusable, the next compile has to be a full one, and it alone has
    // to settle the matter. 9000 is later than the other times set in these cases.
    expect((await customers.compile(9000, open)).allowsIncremental).toBe(false)
    expect(await customers.outdated(open)).toBeNull()
  })

  test("a project's compile leaves the rest of the other customer's output", async () => {
    const { open, compile, outdated } = setUpCustomers()
    const [a, b] = [open('A'), open('B')]
    mkdirSync(join(a.folders.sources, 'Fleet/Fleet/AxTable'))
    writeFileSync(join(a.folders.sources, TABLE), '')
    await compile(2000, b)
    const compiledFromB = /compiled from .*\WB\W.*, not from .*\WA\W/
    expect(await outdated({ ...a, ...onlyClass })).toMatch(compiledFromB)
    // Replaces B's version of the class in the record. The table exists for A alone and wasn't
    // compiled, so a question about the whole package still finds it.
    await compile(3000, { ...a, ...onlyClass })
    expect(await outdated({ ...a, ...onlyClass })).toBeNull()
    expect(await outdated(a)).toEqual(staleBecauseOf('Fleet/AxTable/Car.xml'))
    // The output still came from B in part, and the project compile didn't change that, so the
    // need for a full compile has to survive it.
    expect((await compile(4000, a)).allowsIncremental).toBe(false)
  })

  test('the other models of a package stay up to date when one is linked to another place', async () => {
    const { link, write, compile, outdated } = setUpCustomers()
    link('B', 1500)
    write('Fleet/Other/AxTable/Car.xml', 1200)
    expect(await outdated(onlyTable)).not.toBeNull()
    // Now older than the output's 1000. The new link concerns the model `Fleet`, so `Other` is
    // still judged by its own times.
    write('Fleet/Other/AxTable/Car.xml', 500)
    expect(await outdated(onlyTable)).toBeNull()
    await compile(2000, onlyClass)
    expect(await outdated()).toBeNull()
  })
})

test("after another program's build, the times of the files decide", async () => {
  const { write, compile, outdated, begin } = setUp()
  await compile(2000, {}, { exitCode: 255, errors: 1 })
  write(CLASS, 2500)
  write(ASSEMBLY, 3000)
  // The failure is forgotten together with the record that no longer holds: the class at 2500
  // isn't newer than the assembly at 3000.
  expect(await outdated()).toBeNull()
  write(TABLE, 3500)
  expect(await outdated()).toEqual(staleBecauseOf('Fleet/AxTable/Car.xml'))
  expect((await begin()).allowsIncremental).toBe(false)
})

test('a package that is linked as a whole keeps the record of its own output', async () => {
  const { root, compile, outdated } = setUp()
  const [a, b] = ['A', 'B'].map((owner) => {
    const folder = join(tempFolder({ 'Fleet/Fleet/AxClass/Run.xml': owner }), 'Fleet')
    utimesSync(join(folder, 'Fleet/AxClass/Run.xml'), 500, 500)
    return folder
  })
  for (const [index, folder] of [a!, b!].entries()) {
    linkFolder(folder, join(root, 'Fleet'), 500)
    // Each package has its `bin` behind the link, and the record's file name comes from that real
    // folder. The output times 2000 and 2001 differ, so one customer's record can't pass for the
    // other's.
    await compile(2000 + index)
  }
  linkFolder(a!, join(root, 'Fleet'), 3000)
  expect(await outdated()).toBeNull()
})

test("what was deleted since another program's build is outdated", async () => {
  const { root, recordFolder, write, outdated } = setUp()
  const remove = async (path: string) => {
    removePathSync(join(root, path))
    // The table is reported too although it still exists. It must not turn up as deleted, as files
    // that are present are left out.
    await createBuildRecords(recordFolder).noteDeleted([join(root, path), join(root, TABLE)])
  }
  await remove(CLASS)
  expect(await outdated()).toEqual(staleBecauseOf('Fleet/AxClass/Run.xml, deleted'))
  // Restored with a time before the assembly's 1000. The note of its deletion no longer applies,
  // because the file is there again.
  write(CLASS, 900)
  expect(await outdated()).toBeNull()
  await remove('Fleet/Fleet/AxClass')
  expect(await outdated()).toContain('Fleet/AxClass/*.xml, deleted')
  // An assembly that is newer than the deletions must have been built without those sources, so
  // the notes have no effect any more.
  write(ASSEMBLY, Date.now() / 1000 + 1)
  expect(await outdated()).toBeNull()
})

test.each<[CompiledPart, string, string]>([
  ['labels', 'Fleet/Fleet/AxLabelFile/LabelResources/de/F.de.label.txt', 'Fleet/Resources/Fleet.dll'],
  ['reports', 'Fleet/Fleet/AxReport/Cars.xml', 'Fleet/Reports/Cars.rdl'],
])('%s have a record of their own', async (part, source, output) => {
  const { write, outdated, begin } = setUp()
  expect(await begin({ part })).toMatchObject({ isNothing: true })
  expect(await outdated({ part })).toBeNull()
  write(source, 2000)
  // Exit code 1 without errors is a failure for these tools, whereas the code's compiler can end
  // like that with usable output.
  await (await begin({ part })).end({ exitCode: 1, errors: 0 })
  expect(await outdated({ part })).toContain('FAILED')
  const compile = await begin({ part })
  // The output is older than the source's 2000. It is up to date all the same, since the record
  // compares the source with its compiled version and not with the output.
  write(output, 1000)
  await compile.end(SUCCESS)
  expect(await outdated({ part })).toBeNull()
  write(source, 3000)
  expect(await outdated({ part })).toEqual(staleBecauseOf(source.slice('Fleet/'.length)))
})

test('a damaged record is none', async () => {
  const { recordFolder, compile, outdated } = setUp()
  await compile(2000, {}, { exitCode: 255, errors: 1 })
  const [name = ''] = readdirSync(recordFolder)
  // Makes sure that the file to be damaged is the one with the failure. Otherwise the null below
  // would prove nothing.
  expect(readFileSync(join(recordFolder, name), 'utf8')).toContain('FAILED')
  writeFileSync(join(recordFolder, name), '{"root":')
  expect(await outdated()).toBeNull()
})

test.each([
  ['Missing', 'no model-level bin'],
  ['Empty', 'is empty'],
  ['../Empty', 'invalid package name'],
])('the package %s has no output', async (module, reason) => {
  const { root, outdated } = setUp()
  // A subfolder alone is no output, so this `bin` exists and still counts as empty.
  mkdirSync(join(root, 'Empty/bin/sub'), { recursive: true })
  expect(await outdated({ module })).toContain(reason)
})
