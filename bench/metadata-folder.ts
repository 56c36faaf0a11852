// A metadata folder as large as wanted, for measurements: the fleet model of samples/ over and over, each
// copy about other things. Names, fields and words of the code differ between copies as they do between the
// models of a real folder; what the platform itself names (insert, custTable, ttsbegin) stays common.
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'

const TEMPLATE_PACKAGE = 'DemoFleet'
/** Copies in one package: a package then holds some thousand elements, and its folders some hundred each. */
const COPIES_PER_PACKAGE = 40
const SUBJECTS =
  'Asset Bank Budget Cash Credit Customs Direct Dispatch Docu Energy Event Excise Export Factoring Freight Grant Hotel Import Invent Kanban Labor Lease Ledger Loyalty Market Medical Mill Mine Office Order Parcel Payroll Pension Plant Port Press Prod Project Purch Quality Quota Rail Rebate Retail Route Safety Sales School Ship Site Sport Stock Supply Tax Team Tender Trade Travel Trust Vend Water Wood Yard'.split(
    ' ',
  )
const THINGS =
  'Account Agent Article Barrel Batch Boat Box Bridge Camera Card Carrier Chair Claim Coupon Crane Crate Device Engine Fabric Filter Garden Gate House Hull Kernel Lamp Layer License Locker Machine Member Meter Motor Needle Nozzle Paper Parcel Phone Pipe Pump Rack Reel Room Sensor Shelf Signal Switch Table Tank Ticket Tool Tower Track Trailer Train Truck Turbine Unit Valve Vessel Wagon Wheel Window'.split(
    ' ',
  )

interface Template {
  /** Path within the package. */
  path: string
  text: string
}

/**
 * The path of a metadata folder with `files` XML files, made on the first call and kept in `.bench/`.
 * It belongs to everyone who measures: read it, or copy what is to be changed.
 */
export async function metadataFolder(files: number): Promise<string> {
  const templates = await readTemplates()
  const stamp = createHash('sha1').update(JSON.stringify([templates, SUBJECTS, THINGS, COPIES_PER_PACKAGE]))
  const folder = resolve('.bench', `metadata-${files}-${stamp.digest('hex').slice(0, 8)}`)
  if (existsSync(folder)) return folder

  console.log(`making a metadata folder of ${files} files (once)`)
  await removeOlder(files)
  const unfinished = `${folder}.${process.pid}.part`
  await write(unfinished, templates, files)
  await rename(unfinished, folder)
  return folder
}

async function readTemplates(): Promise<Template[]> {
  const folder = resolve('samples', TEMPLATE_PACKAGE)
  const paths = (await readdir(folder, { recursive: true })).filter((path) => path.endsWith('.xml')).sort()
  return Promise.all(
    paths.map(async (path) => ({
      path: path.replaceAll('\\', '/'),
      text: await readFile(join(folder, path), 'utf8'),
    })),
  )
}

async function removeOlder(files: number) {
  await mkdir('.bench', { recursive: true })
  const finished = new RegExp(`^metadata-${files}-[0-9a-f]{8}$`)
  for (const name of await readdir('.bench')) {
    if (finished.test(name)) await rm(join('.bench', name), { recursive: true })
  }
}

async function write(root: string, templates: Template[], files: number) {
  const descriptor = templates.find(({ path }) => path.startsWith('Descriptor/'))!
  const elements = templates.filter((template) => template !== descriptor)
  const made = new Set<string>()
  let left = files
  for (let copy = 0; left > 0; copy++) {
    const inPackage = copy % COPIES_PER_PACKAGE
    const packageName = `${subject(copy - inPackage)}Fleet`
    if (inPackage === 0) {
      await put(`${packageName}/Descriptor/${packageName}.xml`, reword(descriptor.text, copy))
      left--
    }
    for (const { path, text } of elements.slice(0, left)) {
      const [, ...rest] = path.split('/')
      await put(`${packageName}/${packageName}/${reword(rest.join('/'), copy)}`, reword(text, copy))
    }
    left -= elements.length
  }

  async function put(path: string, text: string) {
    const target = join(root, path)
    if (!made.has(dirname(target))) {
      await mkdir(dirname(target), { recursive: true })
      made.add(dirname(target))
    }
    if (existsSync(target)) throw new Error(`two copies of a sample make the same file ${basename(target)}`)
    await writeFile(target, text)
  }
}

function reword(text: string, copy: number): string {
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
