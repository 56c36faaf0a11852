// Generates a metadata folder of any size for benchmarks: many copies of the sample fleet model, each with other
// names. Platform names (insert, custTable, ttsbegin) stay common to all copies. Generated methods and controls
// bring the files to real proportions: 10 KB on average, and a few of several MB.
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rename, writeFile } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { removePath } from '@tarn-forge/common/remove-path'
import { completeForm, FORM_CLASSES } from './form-code'
import {
  createRandom,
  generateControls,
  generateMethods,
  longTailCount,
  type Random,
  SUBJECTS,
  THINGS,
} from './generated-content'

const TEMPLATE_PACKAGE = 'DemoFleet'
/** Gives each package a few thousand elements, and each of its folders up to several hundred. */
const COPIES_PER_PACKAGE = 40
/** All classes are in the first package: as in a real root, one folder holds a quarter of all files. */
const LARGE_FOLDER = /^[^/]+\/AxClass\//
/** Raise this when the generator changes, so that cached folders are regenerated. */
const GENERATOR_VERSION = 4
const MAX_METHODS = 3000
const MAX_CONTROLS = 8000

interface Template {
  /** Path within the package. */
  path: string
  text: string
}

/**
 * Returns the path of a metadata folder with `files` XML files, generated on first use and cached in `.bench/`.
 * All benchmarks share it, so treat it as read-only.
 */
export async function metadataFolder(files: number): Promise<string> {
  const templates = await readTemplates()
  const hash = createHash('sha1').update(JSON.stringify([templates, GENERATOR_VERSION]))
  const folder = resolve('.bench', `metadata-${files}-${hash.digest('hex').slice(0, 8)}`)
  if (existsSync(folder)) return folder

  console.log(`generating a metadata folder of ${files} files (once)`)
  await removeOlder(files)
  const unfinished = `${folder}.${process.pid}.part`
  await write(unfinished, templates, files)
  await rename(unfinished, folder)
  return folder
}

async function readTemplates(): Promise<Template[]> {
  const folder = resolve('samples', TEMPLATE_PACKAGE)
  const paths = (await readdir(folder, { recursive: true })).filter((path) => path.endsWith('.xml')).sort()
  const samples = await Promise.all(
    paths.map(async (path) => {
      const text = await readFile(join(folder, path), 'utf8')
      return { path: path.replaceAll('\\', '/'), text: path.includes('AxForm/') ? completeForm(text) : text }
    }),
  )
  return [...samples, ...FORM_CLASSES]
}

async function removeOlder(files: number) {
  await mkdir('.bench', { recursive: true })
  const finished = new RegExp(`^metadata-${files}-[0-9a-f]{8}$`)
  for (const name of await readdir('.bench')) {
    if (finished.test(name)) await removePath(join('.bench', name))
  }
}

async function write(root: string, templates: Template[], files: number) {
  const descriptor = templates.find(({ path }) => path.startsWith('Descriptor/'))!
  const elements = templates.filter((template) => template !== descriptor)
  const createdFolders = new Set<string>()
  const random = createRandom(1)
  let left = files
  for (let copy = 0; left > 0; copy++) {
    const inPackage = copy % COPIES_PER_PACKAGE
    const packageName = `${subject(copy - inPackage)}Fleet`
    if (inPackage === 0) {
      await put(`${packageName}/Descriptor/${packageName}.xml`, renameCopy(descriptor.text, copy))
      left--
    }
    for (const { path, text } of elements.slice(0, left)) {
      const [, ...rest] = path.split('/')
      const owner = LARGE_FOLDER.test(path) ? `${subject(0)}Fleet` : packageName
      await put(
        `${owner}/${owner}/${renameCopy(rest.join('/'), copy)}`,
        enlarge(renameCopy(text, copy), random),
      )
    }
    left -= elements.length
  }

  async function put(path: string, text: string) {
    const target = join(root, path)
    if (!createdFolders.has(dirname(target))) {
      await mkdir(dirname(target), { recursive: true })
      createdFolders.add(dirname(target))
    }
    if (existsSync(target)) throw new Error(`two copies of a sample make the same file ${basename(target)}`)
    await writeFile(target, text)
  }
}

function enlarge(text: string, random: Random): string {
  return text
    .replace(/(?=\t*<\/Methods>)/, () => generateMethods(random, longTailCount(random, 3.5, MAX_METHODS)))
    .replace(/(?=\t*<AxFormControl )/, () =>
      generateControls(random, longTailCount(random, 45, MAX_CONTROLS)),
    )
}

function renameCopy(text: string, copy: number): string {
  const thing = THINGS[copy % THINGS.length]!
  const deal = THINGS[(copy * 7 + 3) % THINGS.length]!
  return text
    .replace(/Demo(?=[A-Z])/g, subject(copy))
    .replace(/Vehicle/g, thing)
    .replace(/vehicle/g, thing.toLowerCase())
    .replace(/Rental/g, `${deal}Deal`)
    .replace(/rental/g, `${deal.toLowerCase()}Deal`)
}

/** Two words, a different pair for each of the first 4000 copies. */
function subject(copy: number): string {
  const { length } = SUBJECTS
  return `${SUBJECTS[copy % length]}${SUBJECTS[(Math.floor(copy / length) + copy + 1) % length]}`
}
