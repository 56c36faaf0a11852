/*
 * Runs the indexer on real files in temporary folders and checks what it stored through the query
 * and search functions. A typical test writes a small package tree, fills an index from it,
 * changes the disk, and then sweeps or reindexes single files. The expected counts follow from the
 * shared fixture, so a file added there changes the numbers in several tests. Some tests interrupt
 * a run or step in between its batches, which works because indexing yields between transactions.
 */
import { execFileSync } from 'node:child_process'
import { renameSync, symlinkSync, unlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test, vi } from 'vitest'
import { IndexCancelledError, indexFiles, indexFolderTiered, reindexChangedAsync } from './indexing'
import { listModelReferences, listModels } from './models'
import { findElements, findMethods, listElements, listModelTypes, lookupElements } from './queries'
import { searchMetadata } from './search'
import { candidateFilesForSourceWord } from './search-files'
import { type IndexHandle, openIndex } from './store'

const classFile = (name: string, code = '') => `<?xml version="1.0" encoding="utf-8"?>
<AxClass xmlns:i="http://www.w3.org/2001/XMLSchema-instance">
	<Name>${name}</Name>
	<SourceCode>
		<Declaration><![CDATA[
public class ${name}
{
}
]]></Declaration>
		<Methods>
			<Method>
				<Name>run</Name>
				<Source><![CDATA[
    public void run()
    {
        ${code}
    }

]]></Source>
			</Method>
		</Methods>
	</SourceCode>
</AxClass>`

/**
 * The model's own name isn't in this text. It comes from the descriptor's file name, so a model
 * can be called Foundation while its module is Suite.
 */
const descriptor = (module: string, ...references: string[]) => `<AxModelInfo>
	<ModelModule>${module}</ModelModule>
	<ModuleReferences>${references.map((name) => `<string>${name}</string>`).join('')}</ModuleReferences>
	<Publisher>Demo Company</Publisher>
</AxModelInfo>`

/**
 * Four files but three elements, since the descriptor isn't one. Only Car contains the word
 * ttsbegin, and the label is escaped so that a search for the plain ampersand shows that it was
 * decoded.
 */
const FLEET = {
  'Fleet/Descriptor/Fleet.xml': descriptor('Fleet', 'Suite'),
  'Fleet/Fleet/AxClass/Car.xml': classFile('Car', 'ttsbegin;'),
  'Fleet/Fleet/AxClass/Van.xml': classFile('Van'),
  'Fleet/Fleet/AxEnum/Color.xml': '<AxEnum><Name>Color</Name><Label>Red &amp; blue</Label></AxEnum>',
}

const paths = (index: IndexHandle) => listElements(index).map(({ file_path }) => file_path)

// Both files are renamed on disk but only package A is swept, so the index must go on listing the
// old path in B.
test('a rescan of some packages leaves the others as they are', async () => {
  const color = '<AxEnum><Name>Color</Name></AxEnum>'
  const files = { 'A/A/AxEnum/Color.xml': color, 'B/B/AxEnum/Color.xml': color }
  const root = tempFolder(files)
  const index = openIndex()
  await indexFolderTiered(index, root)
  for (const path of Object.keys(files))
    renameSync(join(root, path), join(root, path.replace('Color', 'Hue')))
  // The package is given in lower case although its folder is "A", so the names have to match
  // regardless of case.
  const stats = await reindexChangedAsync(index, root, undefined, undefined, undefined, undefined, ['a'])
  expect(stats).toMatchObject({ reindexed: 1, removed: ['A/A/AxEnum/Color.xml'] })
  expect(paths(index).sort()).toEqual(['A/A/AxEnum/Hue.xml', 'B/B/AxEnum/Color.xml'])
})

test('a tiered run reports its tiers and makes everything searchable', async () => {
  const root = tempFolder(FLEET)
  const index = openIndex()
  const labels = new Set<number>()
  const result = await indexFolderTiered(index, root, { onProgress: ({ tier }) => labels.add(tier) })
  expect(result).toMatchObject({ totalFiles: 4, removed: 0, unreadable: [] })
  // Tier 1 goes through all four files and tier 2 through the three elements. Tier 3 works on
  // names and counts no files. Tier 4 counts the two classes, because the enum has no source code.
  expect(result.tiers.map(({ tier, files }) => [tier, files])).toEqual([
    [1, 4],
    [2, 3],
    [3, 0],
    [4, 2],
  ])
  // A tier reports as soon as it starts, before the progress interval applies, so even one without
  // files shows up here.
  expect([...labels]).toEqual([1, 2, 3, 4])
  for (const query of ['Car', 'code:ttsbegin', 'property:Label="Red & blue"', 'type:class,method']) {
    expect(searchMetadata(index, query)).not.toEqual([])
  }
})

test('elements are listed after tier 1, and an interrupted run resumes from any tier', async () => {
  const root = tempFolder(FLEET)
  const index = openIndex()
  await indexFolderTiered(index, root, { stopAfterTier: 1 })
  expect(listModelTypes(index)).toEqual([
    { model: 'Fleet', type: 'AxClass', count: 2 },
    { model: 'Fleet', type: 'AxEnum', count: 1 },
  ])
  // Types and names can be taken from the paths, but methods are known only once tier 2 has read
  // the files.
  expect(findMethods(index, 'run')).toEqual([])

  // The same index is used throughout, so each run continues from what the interrupted ones left.
  // The first report of a tier sets the variable, which makes the run stop in that tier and not
  // earlier.
  for (const cutOffIn of [2, 3, 4]) {
    let tier = 0
    const run = indexFolderTiered(index, root, {
      onProgress: (progress) => (tier = progress.tier),
      shouldStop: () => tier === cutOffIn,
    })
    await expect(run).rejects.toThrow(IndexCancelledError)
  }
  await indexFolderTiered(index, root)
  expect(
    findMethods(index, 'run')
      .map(({ element_name }) => element_name)
      .sort(),
  ).toEqual(['Car', 'Van'])
  expect(candidateFilesForSourceWord(index, 'ttsbegin', 10)).toEqual(['Fleet/Fleet/AxClass/Car.xml'])
  expect(searchMetadata(index, 'property:Label="Red & blue"')).toHaveLength(1)
})

// The second sweep reindexes Car, which changed, and Bus, which is new under that name. Van and
// Color are gone, and only the descriptor is skipped.
test('a sweep finds new, changed, renamed and removed files, and nothing when nothing changed', async () => {
  const root = tempFolder(FLEET)
  const index = openIndex()
  await indexFolderTiered(index, root)
  expect(await reindexChangedAsync(index, root)).toMatchObject({ reindexed: 0, removed: [], skipped: 4 })

  const classes = join(root, 'Fleet/Fleet/AxClass')
  // The new statement has 7 characters instead of 9, so the file differs in size as well as in
  // time.
  writeFileSync(join(classes, 'Car.xml'), classFile('Car', 'return;'))
  renameSync(join(classes, 'Van.xml'), join(classes, 'Bus.xml'))
  removePathSync(join(root, 'Fleet/Fleet/AxEnum'))
  const stats = await reindexChangedAsync(index, root)
  const removed = ['Fleet/Fleet/AxClass/Van.xml', 'Fleet/Fleet/AxEnum/Color.xml']
  expect(stats).toMatchObject({ reindexed: 2, removed, skipped: 1 })
  // Only a known file whose version differs is a mismatch. Bus is new and isn't reported as one.
  expect(stats.mismatchSamples).toEqual([expect.stringContaining('Fleet/Fleet/AxClass/Car.xml')])
  expect(paths(index)).toEqual(['Fleet/Fleet/AxClass/Car.xml', 'Fleet/Fleet/AxClass/Bus.xml'])
  // The sweep resolves after the source code is indexed too, so the old word must be gone by now.
  expect(candidateFilesForSourceWord(index, 'ttsbegin', 10)).toEqual([])
})

// Repeats the sweep with the same changes made one batch later each time, until every point
// between batches has had its turn. The loop starts with a count of 1 to get its first pass, which
// then sets the real count.
test('files that are indexed, renamed or deleted during a sweep are listed once', async () => {
  let batches = 1
  for (let changeAfter = 0; changeAfter < batches; changeAfter++) {
    const root = tempFolder({
      ...FLEET,
      'Fleet/Fleet/AxTable/Old.xml': '<AxTable><Name>Old</Name></AxTable>',
      // Has no descriptor, so it is scanned last.
      'Suite/Suite/AxEnum/Size.xml': '<AxEnum><Name>Size</Name></AxEnum>',
    })
    const index = openIndex()
    await indexFolderTiered(index, root)
    const path = (name: string) => join(root, 'Fleet/Fleet', name)
    writeFileSync(path('AxClass/Bike.xml'), classFile('Bike'))
    // Deleted before the sweep and written again during it, so the sweep may or may not have
    // dropped the file by the time it returns.
    removePathSync(path('AxTable/Old.xml'))

    endBatchAfterEachStep()
    batches = 0
    // The stop callback serves as a hook between batches. It returns false in all cases, so the
    // sweep runs to its end.
    await reindexChangedAsync(index, root, undefined, undefined, () => {
      if (batches++ !== changeAfter) return false
      unlinkSync(path('AxClass/Car.xml'))
      renameSync(path('AxClass/Van.xml'), path('AxClass/Bus.xml'))
      writeFileSync(path('AxTable/Old.xml'), '<AxTable><Name>Old</Name></AxTable>')
      const changed = ['AxClass/Car.xml', 'AxClass/Van.xml', 'AxClass/Bus.xml', 'AxTable/Old.xml']
      // This call is synchronous and finishes while the sweep is suspended, so the sweep continues
      // with a list of files that may be outdated.
      indexFiles(index, root, changed.map(path))
      return false
    })
    const names = paths(index).map((file) => file.split('/').at(-1))
    expect(names.sort()).toEqual(['Bike.xml', 'Bus.xml', 'Color.xml', 'Old.xml', 'Size.xml'])
  }
  // Guards the test itself: if the sweep ran in a few large batches, the loop would try hardly any
  // points and still pass.
  expect(batches).toBeGreaterThan(5)
})

// Short batches make the two runs take turns on one index. A file that both of them indexed would
// show up as a second element or a third "run" method.
test('two sweeps at the same time index each file once', async () => {
  const index = openIndex()
  endBatchAfterEachStep()
  const root = tempFolder(FLEET)
  await Promise.all([indexFolderTiered(index, root), reindexChangedAsync(index, root)])
  expect(listElements(index).map(({ name }) => name)).toEqual(['Car', 'Color', 'Van'])
  expect(findMethods(index, 'run')).toHaveLength(2)
})

/** Makes the clock advance by a second whenever it is read, so that every batch has run out of time. */
function endBatchAfterEachStep() {
  let now = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 1000))
  // The spy replaces the clock of the whole process, so later tests would run on it if it stayed.
  onTestFinished(() => clock.mockRestore())
}

test('of the elements with the searched name, those of the preferred model come first', async () => {
  const models = ['Aa', 'Bb', 'Cc']
  const files = models.flatMap((name) => [
    [`${name}/Descriptor/${name}.xml`, descriptor(name)],
    [`${name}/${name}/AxClass/Car.xml`, classFile('Car')],
  ])
  const index = openIndex()
  await indexFolderTiered(index, tempFolder(Object.fromEntries(files)))
  // With a limit of 1 the preferred model has to be sorted first before the limit applies. Its
  // name is matched regardless of case.
  const [first] = listElements(index, { search: 'car', preferredModel: 'bb', limit: 1 })
  expect(first?.model).toBe('Bb')
})

// Both files contain an element named Car, but only the form's file is named after it. The copy is
// a class, so sorting by type or path would put it first.
test('an element comes before the copies of its file, whatever their type', async () => {
  const index = openIndex()
  await indexFolderTiered(
    index,
    tempFolder({
      'Aa/Descriptor/Aa.xml': descriptor('Aa'),
      'Aa/Aa/AxClass/Car - Copy.xml': classFile('Car'),
      'Aa/Aa/AxForm/car.xml': '<AxForm><Name>Car</Name></AxForm>',
    }),
  )
  const files = ['AxForm/car.xml', 'AxClass/Car - Copy.xml'].map((file) => ({ file_path: `Aa/Aa/${file}` }))
  expect(findElements(index, 'Car')).toMatchObject(files)
  expect(lookupElements(index, [{ name: 'Car' }])).toMatchObject([files[0]])
  // Covers the whole name, its start and a part from its middle.
  for (const search of ['car', 'ca', 'ar']) expect(listElements(index, { search })).toMatchObject(files)
})

// Controls has no descriptor at first, so Van gets the package name Suite as its model. Car gets
// the spelling of the descriptor, not that of its folder.
test("elements belong to their folder's model as soon as its descriptor exists", async () => {
  const root = tempFolder({
    'Suite/Descriptor/Foundation.xml': descriptor('Suite'),
    'Suite/foundation/AxClass/Car.xml': classFile('Car'),
    'Suite/Controls/AxClass/Van.xml': classFile('Van'),
    'Fleet/Descriptor/Fleet.xml': descriptor('Fleet', 'suite'),
  })
  const index = openIndex()
  await indexFolderTiered(index, root)
  expect(listElements(index).map(({ name, model }) => [name, model])).toEqual([
    ['Car', 'Foundation'],
    ['Van', 'Suite'],
  ])

  writeFileSync(join(root, 'Suite/Descriptor/Controls.xml'), descriptor('Suite'))
  // Only the descriptor is indexed here. Van moves to the new model without being read again,
  // because indexing a descriptor reassigns the models.
  expect(indexFiles(index, root, ['Suite/Descriptor/Controls.xml'])).toEqual([expect.any(Number)])
  expect(listElements(index, { model: 'controls' })).toHaveLength(1)
  expect(listModels(index).map(({ name }) => name)).toEqual(['Controls', 'Fleet', 'Foundation'])
  expect(listModelReferences(index)).toEqual([
    { model: 'Fleet', referenced_module: 'suite', referenced_models: ['Controls', 'Foundation'] },
  ])
})

test('indexFiles follows changes to single files', () => {
  const root = tempFolder({ ...FLEET, 'Fleet/notes.txt': 'x', 'Fleet/Fleet/Project.xml': '<Project/>' })
  const index = openIndex()
  const car = join(root, 'Fleet/Fleet/AxClass/Car.xml')
  const [id] = indexFiles(index, root, [car])
  expect(findElements(index, 'Car')).toMatchObject([{ id, name_line: 3, name_column: 8 }])
  // Replaces only the first "run", which is in the method's name tag, while the source still
  // declares run. The new name is therefore found only if it is taken from the tag.
  writeFileSync(car, classFile('Car', 'super();').replace('run', 'go'))
  expect(indexFiles(index, root, ['Fleet/Fleet/AxClass/Car.xml'])).toEqual([id])
  expect(findMethods(index, 'run')).toEqual([])
  expect(findMethods(index, 'GO')).toHaveLength(1)
  unlinkSync(car)
  // In order: a deleted file, one that isn't XML, XML without an element, and a path that leads
  // out of the root.
  const notIndexed = [car, 'Fleet/notes.txt', 'Fleet/Fleet/Project.xml', '../outside.xml']
  expect(indexFiles(index, root, notIndexed)).toEqual(notIndexed.map(() => null))
  expect(listElements(index)).toEqual([])
})

test.runIf(process.platform === 'win32')(
  'paths that differ only in case are indexed once on Windows',
  async () => {
    const root = tempFolder(FLEET)
    const index = openIndex()
    await indexFolderTiered(index, root)
    const before = paths(index)
    writeFileSync(join(root, 'Fleet/Fleet/AxClass/Zoo.xml'), classFile('Zoo'))
    // Car is already stored and keeps its spelling. Zoo is new, so its file name is stored as
    // given here, while its folder takes the spelling that the index already has.
    indexFiles(index, root, ['fleet\\FLEET\\axclass\\car.XML', 'fleet\\FLEET\\axclass\\Zoo.xml'])
    expect(paths(index)).toEqual([...before, 'Fleet/Fleet/AxClass/Zoo.xml'])
  },
)

test('compiler output is skipped, and symbolic links are followed without cycles', async () => {
  const outside = tempFolder({ 'Van/AxClass/Van.xml': classFile('Van') })
  const root = tempFolder({
    'Fleet/Fleet/AxClass/Car.xml': classFile('Car'),
    'Fleet/XppMetadata/Fleet/AxClass/Car.xml': classFile('Car'),
    'Fleet/bin/AxClass/Car.xml': classFile('Car'),
    '.git/AxClass/Car.xml': classFile('Car'),
  })
  // Junctions need no special rights on Windows, and other platforms ignore the type. The links
  // cover a folder outside the root, a second way to Fleet, two cycles and a missing target.
  symlinkSync(outside, join(root, 'Linked'), 'junction')
  symlinkSync(join(root, 'Fleet'), join(root, 'Again'), 'junction')
  symlinkSync(root, join(root, 'Fleet/Fleet/Root'), 'junction')
  symlinkSync(outside, join(outside, 'Van/Self'), 'junction')
  symlinkSync(join(outside, 'nowhere'), join(root, 'Broken'), 'junction')
  const index = openIndex()
  await indexFolderTiered(index, root)
  expect(paths(index)).toEqual(['Fleet/Fleet/AxClass/Car.xml', 'Linked/Van/AxClass/Van.xml'])
})

// If an unreachable root counted as an empty one, the sweep would take every file for deleted and
// clear the index.
test('a root that cannot be listed fails the sweep and leaves the index as it was', async () => {
  const root = tempFolder(FLEET)
  const index = openIndex()
  await indexFolderTiered(index, root)
  renameSync(root, `${root}-away`)
  try {
    await expect(reindexChangedAsync(index, root)).rejects.toThrow(`cannot list the metadata root ${root}`)
    expect(paths(index)).toHaveLength(3)
  } finally {
    renameSync(`${root}-away`, root)
  }
})

test('malformed files and FIFOs do not hang indexing', async () => {
  // With 100,000 unclosed tags, a parser that scans to the end from each of them passes about
  // 5,000,000,000 tags, so quadratic work shows up as a timeout.
  const many = (text: string) => text.repeat(100_000)
  const part = '<Method>\n<AxPart>\n<Name>a</Name>\n</AxPart>\n<Name>b</Name>\n</Method>\n'
  const attribute = `[MyEventHandler(${many('a')})]`
  const root = tempFolder({
    'Odd/Descriptor/Publisher.xml': `<AxModelInfo>${many('<Publisher ')}`,
    'Odd/Descriptor/References.xml': `<AxModelInfo>${many('<ModuleReferences ')}`,
    'Odd/Descriptor/Strings.xml': `<AxModelInfo><ModuleReferences>${many('<string ')}`,
    'Odd/Odd/AxClass/Comments.xml': `<AxClass><Name>${many('<!--')}`,
    'Odd/Odd/AxClass/Methods.xml': `<AxClass>\n${many(part)}`,
    'Odd/Odd/AxClass/Attribute.xml': classFile('Attribute').replace(
      'public void',
      `${attribute} public void`,
    ),
    'Odd/Odd/AxClass/Zero.xml': classFile('Attribute\0'),
  })
  // Opening a pipe for reading blocks until something writes to it, so it has to be recognised
  // before it is opened.
  if (process.platform !== 'win32') execFileSync('mkfifo', [join(root, 'Odd/Odd/AxClass/Pipe.xml')])
  const index = openIndex()
  await indexFolderTiered(index, root)
  // Two results are required, from Attribute.xml and Zero.xml. The second is left open because its
  // class name contains a null character.
  expect(searchMetadata(index, 'code:tribute')).toMatchObject([{ element: { name: 'Attribute' } }, {}])
}, 60_000)
