/*
 * Times a language server that runs as a child process, so its work and memory stay apart from
 * those of the benchmark. The metadata folder is indexed into a database file first; the server
 * then gets that path and talks over stdin and stdout. One client and one server serve all the
 * measurements, which run one after another. Most figures are wall-clock times of requests; the
 * comparison of forms and extensions reads the server's CPU time from /proc and therefore runs
 * only on Linux.
 */
import { spawn } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { indexFolderTiered, openEmptyIndex, writeFingerprint } from '@tarn-forge/metadata-index'
import type { CodeLens } from 'vscode-languageserver/node'
import { builtFile } from '../host/app-folder'
import { startClient } from '../language-server/testing/client'
import { type Figure, type Measure, median, percentile, time } from './figure'
import { metadataFolder } from './metadata-folder'

const DATABASE = resolve('.bench', 'language.db')
const DOCUMENTS = 40
/**
 * With 40 documents this gives at most 1,000 samples per feature, so about 50 lie above the 95th
 * percentile.
 */
const WORDS_PER_DOCUMENT = 25
const CHANGES = 15
const METHODS = 50
const LETTERS = 200

/** Measures the language server in its own process, on a complete index. */
export const measure: Measure = async ({ files }) => {
  const root = await metadataFolder(files)
  const index = openEmptyIndex(DATABASE)
  await indexFolderTiered(index, root)
  writeFingerprint(index, root)
  index.close()

  // Stdin and stdout carry the protocol, so only stderr is passed through to the terminal.
  const server = spawn(process.execPath, [builtFile('language-server.mjs'), '--stdio'], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  const client = await startClient(server.stdout, server.stdin, root, {
    initializationOptions: { indexDbPath: DATABASE },
  })
  const classes = elementFiles(root, 'AxClass')
  // Takes evenly spaced files: of 1,000 classes, document 1 is file 25 and document 39 is file
  // 975. Replacing "|" by another single character keeps the text free of cursors until one is
  // inserted.
  const documents = Array.from({ length: DOCUMENTS }, (_, at) =>
    // "|" is the cursor.
    readFileSync(classes[Math.floor((at * classes.length) / DOCUMENTS)]!, 'utf8').replaceAll('|', '&'),
  )
  // The entries are awaited in order, so no measurement competes with another. Peak memory comes
  // last to cover them all, and must be read while the server still runs.
  const figures: Figure[] = [
    ...(await measureRequests(client, documents)),
    await measureLenses(client, documents),
    ...(await measureChanges(client, classes)),
    ...(process.platform === 'linux' ? await measureForms(client, root, server.pid!) : []),
    ...peakMemory(server.pid!),
  ]
  server.kill()
  return figures
}

type Client = Awaited<ReturnType<typeof startClient>>

/** Samples words from real code, so that common names are weighted by how often they occur. */
async function measureRequests({ open, request }: Client, documents: string[]): Promise<Figure[]> {
  // The keys are also the last part of the request names, as in textDocument/hover.
  const times = {
    completion: [] as number[],
    hover: [] as number[],
    definition: [] as number[],
    references: [] as number[],
  }
  for (const [number, text] of documents.entries()) {
    // A text without <Methods> gives -1 here, so the slice is only its last character, no word
    // matches and the document adds no samples.
    const words = [...text.slice(text.indexOf('<Methods>')).matchAll(/\w{3,}(?=[ .:(;,)])/g)]
    const start = text.indexOf('<Methods>')
    for (let at = 0; at < WORDS_PER_DOCUMENT; at++) {
      const word = words[Math.floor((at * words.length) / WORDS_PER_DOCUMENT)]
      if (!word) continue
      // Match positions count from the slice, hence the added start. The cursor lands after the
      // second or third character in turn: in|sert, then ins|ert.
      const cursor = start + word.index + 2 + (at % 2)
      await open(`${text.slice(0, cursor)}|${text.slice(cursor)}`, `Words${number}.xml`)
      for (const [feature, taken] of Object.entries(times)) {
        taken.push(await time(() => request(`textDocument/${feature}`, { context: {} })))
      }
    }
  }
  return Object.entries(times).map(([feature, taken]) => ({
    name: `${feature}, 95th percentile`,
    value: percentile(taken, 95),
    unit: 'ms',
    aim: feature === 'references' ? 100 : 30,
  }))
}

/**
 * Only resolving is timed, not opening the file or listing its lenses. Every lens is a sample, so
 * files with many lenses weigh more.
 */
async function measureLenses({ open, request, connection }: Client, documents: string[]): Promise<Figure> {
  const times: number[] = []
  for (const [number, text] of documents.entries()) {
    await open(text, `Lenses${number}.xml`)
    for (const lens of await request<CodeLens[]>('textDocument/codeLens')) {
      times.push(await time(() => connection.sendRequest('codeLens/resolve', lens)))
    }
  }
  return {
    name: 'reference count of one lens, 95th percentile',
    value: percentile(times, 95),
    unit: 'ms',
    aim: 20,
  }
}

/** Measures the time from an edit to its diagnostics, in a class assembled from the methods of many files. */
async function measureChanges({ open, diagnostics }: Client, classes: string[]): Promise<Figure[]> {
  const methods: string[] = []
  let lines = 0
  for (const file of classes) {
    for (const [, source] of readFileSync(file, 'utf8').matchAll(/<Source><!\[CDATA\[([\s\S]*?)\]\]>/g)) {
      methods.push(source!)
      lines += source!.split('\n').length
    }
    // Checked after a whole file, so the total can exceed the limit: 9,900 lines plus a file of
    // 300 make 10,200.
    if (lines >= 10_000) break
  }
  const header = 'public class Large\n{\n'
  // The sources can go back into CDATA unescaped, because the pattern ended each one at its first
  // closing mark.
  const asXml = methods.map((source) => `<Method><Source><![CDATA[${source}]]></Source></Method>`).join('\n')
  const documents = {
    'Large.xpp': `${header}${methods.join('\n')}}\n`,
    'Large.xml': `<AxClass>\n<Declaration><![CDATA[${header}}]]></Declaration>\n${asXml}\n</AxClass>`,
  }
  const figures: Figure[] = []
  for (const [name, text] of Object.entries(documents)) {
    const times: number[] = []
    for (let change = 0; change < CHANGES; change++) {
      // Changes only the first return, for example "return x;" to "return 3 + x;", with another
      // number each time so that no two texts are equal.
      const changed = text.replace('return', `return ${change} +`)
      times.push(
        await time(async () => {
          await open(changed, name, change)
          await diagnostics()
        }),
      )
    }
    figures.push({
      name: `diagnostics after a change in ${name}, ${lines} lines`,
      value: median(times),
      unit: 'ms',
      aim: 50,
    })
  }
  return figures
}

/** Compares forms and extension classes with ordinary classes, by CPU time, which other programs don't change. */
async function measureForms(client: Client, root: string, pid: number): Promise<Figure[]> {
  const { open, request, diagnostics } = client
  // Counts whatever the server computes while the work runs. Listing and reading files happens in
  // this process and adds nothing.
  const cost = async (work: () => Promise<void>) => {
    const start = cpuTime(pid)
    await work()
    return cpuTime(pid) - start
  }
  const ordinary = (file: string) => !/_Extension\.xml$/.test(file)
  const findAll = (type: string) => () =>
    findMethodReferences(client, elementFiles(root, type).filter(ordinary))
  const inClasses = await cost(findAll('AxClass'))
  const inForms = await cost(findAll('AxForm'))

  const extension = elementFiles(root, 'AxClass').find((file) => /Table_\w+_Extension\.xml$/.test(file))!
  const text = readFileSync(extension, 'utf8')
  // Puts 0 to 19 letters before the first "this." and then starts again at 0, so the text doesn't
  // keep growing. Waiting for diagnostics after each letter keeps edits from overlapping.
  const type = (changed: string) => async () => {
    for (let letter = 0; letter < LETTERS; letter++) {
      await open(changed.replace('this.', `${'a'.repeat(letter % 20)}this.`), 'Letters.xml', letter)
      await diagnostics()
    }
  }
  // The pattern stops at the end of the line, so the two texts differ only in the attribute.
  const inClass = await cost(type(text.replace(/\[ExtensionOf.*/, '')))
  const inExtension = await cost(type(text))

  const [form] = elementFiles(root, 'AxForm')
  await openMethod(client, form!, 0)
  // Deliberately not awaited: the small requests below must reach the server while it searches.
  // The flag can't change before the first of them is awaited, so there is at least one wait to
  // take the maximum of.
  const search = request('textDocument/references', { context: {} })
  let isSearching = true
  const waits: number[] = []
  const finished = search.finally(() => {
    isSearching = false
  })
  while (isSearching) waits.push(await time(() => request('textDocument/foldingRange')))
  await finished

  return [
    {
      name: `references of ${METHODS} methods of forms`,
      value: inForms,
      unit: 'ms',
      baseline: { name: 'those of classes', value: inClasses },
      aim: 4,
    },
    {
      name: `${LETTERS} letters in an extension class`,
      value: inExtension,
      unit: 'ms',
      baseline: { name: 'those in the same class without its attribute', value: inClass },
      aim: 2,
    },
    { name: 'longest wait during a search', value: Math.max(...waits), unit: 'ms', aim: 200 },
  ]
}

async function findMethodReferences(client: Client, files: string[]) {
  for (let number = 0; number < METHODS; number++) {
    // Spreads the methods over all files. The number also selects the method within the file, so
    // it isn't the first one each time.
    await openMethod(client, files[Math.floor((number * files.length) / METHODS)]!, number)
    await client.request('textDocument/references', { context: {} })
  }
}

/** Opens a file with the cursor in the name of one of its methods, but not of a generated one. */
async function openMethod({ open }: Client, file: string, number: number) {
  const text = readFileSync(file, 'utf8').replaceAll('|', '&')
  // Finds names in lines indented by exactly four spaces, after at least one word and before a
  // parameter list and brace, such as insert in "public void insert()". The name must end in a
  // letter, which leaves out those ending in a digit.
  const names = [...text.matchAll(/(?<=^ {4}(?:\w+ )+)\w+[a-z](?=\(.*\)\s*\{)/gim)]
  // Wraps around: with 3 names, number 7 takes the second. Without names the cursor goes after the
  // first character of the file.
  const cursor = (names[number % names.length]?.index ?? 0) + 1
  await open(`${text.slice(0, cursor)}|${text.slice(cursor)}`, file.slice(1))
}

function elementFiles(root: string, type: string): string[] {
  // Packages repeat their name, as in root/Fleet/Fleet/AxClass. Those without a folder of this
  // type are skipped.
  return readdirSync(root, { withFileTypes: true })
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => join(root, name, name, type))
    .filter((folder) => existsSync(folder))
    .flatMap((folder) => readdirSync(folder).map((file) => join(folder, file)))
}

/** Returns the milliseconds for which the process has run on a processor. */
function cpuTime(pid: number): number {
  // The process name in parentheses may contain spaces, so fields are counted after it. Entries 11
  // and 12 are then user and system time in ticks: 250 and 50 make 3,000 ms.
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]!.split(' ')
  const TICK_MS = 10
  return (Number(fields[11]) + Number(fields[12])) * TICK_MS
}

/** Reads the peak resident memory from /proc. Other systems get no figure. */
function peakMemory(pid: number): Figure[] {
  if (process.platform !== 'linux') return []
  // VmHWM is the highest value since the process started, in kilobytes: 256,000 gives 250 MB.
  const [, kilobytes] = /VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8')) ?? []
  const value = Number(kilobytes) / 1024
  return [{ name: 'peak memory of the server', value, unit: 'MB', aim: 250 }]
}
