/*
 * Runs the model copy finder on real folders and links, since its answers depend on resolved
 * paths. The setup builds two customers' repositories and metadata folders once, and the table of
 * cases then only reads them. Each case names the open metadata folder, the workspace, the
 * project's folder and its model, followed by the expected own and open copies, or null if the
 * project belongs to the open folder.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { createModelCopyFinder } from './model-copies'

/**
 * The model's name comes from the descriptor file, so the package folder can be called something
 * else, as `Copied` is.
 */
const packageFiles = (path: string, model = 'Isv') => ({
  [`${path}/Descriptor/${model}.xml`]: `<AxModelInfo><Name>${model}</Name></AxModelInfo>`,
  [`${path}/${model}/AxClass/Shared.xml`]: '',
})

/** Two customers, each with a repository whose package is linked into a metadata folder. */
const base = tempFolder({
  ...packageFiles('A/Code/Metadata/Isv'),
  ...packageFiles('A/Code/Release/Metadata/Isv'),
  ...packageFiles('B/Code/src/xpp/Metadata/Isv'),
  ...packageFiles('B/Code/src/xpp/Metadata/OnlyB', 'OnlyB'),
  ...packageFiles('B/Store/Copied', 'OnlyB'),
})
for (const [link, target] of [
  ['A/Store/Isv', 'A/Code/Metadata/Isv'],
  // Only the model is linked, not its package.
  ['B/Store/Isv/Isv', 'B/Code/src/xpp/Metadata/Isv/Isv'],
  // A cycle.
  ['B/Code/src/all', 'B'],
] as const) {
  // The link's parent folder has to exist before the link, but the link's own path must still be
  // free.
  mkdirSync(join(base, link, '..'), { recursive: true })
  symlinkSync(join(base, target), join(base, link), 'junction')
}
// Marks both as repositories, so a workspace below one is searched from the repository's root.
for (const repository of ['A/Code', 'B/Code']) mkdirSync(join(base, repository, '.git'))

// Nearness is counted in steps up from the project's folder. From `A/Code/Release/Projects` the
// copy under `Release` is one step up and the other two, so the first is its own. From
// `A/Code/Projects/Main` both are two steps up, and one of them is the open copy, hence null.
test.each([
  ['A/Store', 'A/Code', 'A/Code/Projects/Main', 'Isv', null],
  ['A/Store', 'A/Code/Projects', 'A/Code/Projects/Main', 'Isv', null],
  [
    'A/Store',
    'B/Code',
    'B/Code/Projects/Main',
    'isv',
    ['B/Code/src/xpp/Metadata/Isv/Isv', 'A/Code/Metadata/Isv/Isv'],
  ],
  // The workspace is only the project's folder.
  [
    'A/Store',
    'B/Code/Projects',
    'B/Code/Projects',
    'Isv',
    ['B/Code/src/xpp/Metadata/Isv/Isv', 'A/Code/Metadata/Isv/Isv'],
  ],
  [
    'A/Store',
    'A/Code',
    'A/Code/Release/Projects',
    'Isv',
    ['A/Code/Release/Metadata/Isv/Isv', 'A/Code/Metadata/Isv/Isv'],
  ],
  ['A/Store', 'B/Code', 'B/Code/Main', 'OnlyB', ['B/Code/src/xpp/Metadata/OnlyB/OnlyB', 'A/Store']],
  [
    'B/Store',
    'B/Code',
    'B/Code/Main',
    'OnlyB',
    ['B/Code/src/xpp/Metadata/OnlyB/OnlyB', 'B/Store/Copied/OnlyB'],
  ],
  ['A/Store', 'B/Code', 'B/Code/Main', 'Elsewhere', null],
  ['A/Store', 'Projects', 'Projects/Main', 'Isv', null],
])(
  'with %s open, a project in workspace %s, folder %s, and model %s',
  async (root, workspace, folder, model, copy) => {
    // A graph that isn't ready makes the finder read the open folder's descriptors from disk.
    const findOtherModelCopy = createModelCopyFinder({
      workspaceRoot: () => join(base, workspace),
      aotRoot: () => join(base, root),
      modelGraph: async () => ({ ready: false, models: [] }),
    })
    // For a null case both stay undefined, and `copy && …` below expects null itself.
    const [own, open] = copy?.map((path) => join(base, path)) ?? []
    expect(await findOtherModelCopy(join(base, folder, 'Main.rnrproj'), model)).toEqual(copy && { own, open })
  },
)
