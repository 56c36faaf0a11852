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
const WORDS_PER_DOCUMENT = 25
const CHANGES = 15

/** Measures the language server in its own process, on a complete index. */
export const measure: Measure = async ({ files }) => {
  const root = await metadataFolder(files)
  const index = openEmptyIndex(DATABASE)
  await indexFolderTiered(index, root)
  writeFingerprint(index, root)
  index.close()

  const server = spawn(process.execPath, [builtFile('language-server.mjs'), '--stdio'], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  const client = await startClient(server.stdout, server.stdin, root, {
    initializationOptions: { indexDbPath: DATABASE },
  })
  const classes = classFiles(root)
  const documents = Array.from({ length: DOCUMENTS }, (_, at) =>
    // "|" is the cursor.
    readFileSync(classes[Math.floor((at * classes.length) / DOCUMENTS)]!, 'utf8').replaceAll('|', '&'),
  )
  const figures: Figure[] = [
    ...(await measureRequests(client, documents)),
    await measureLenses(client, documents),
    ...(await measureChanges(client, classes)),
    ...peakMemory(server.pid!),
  ]
  server.kill()
  return figures
}

type Client = Awaited<ReturnType<typeof startClient>>

/** Samples words from real code, so that common names are weighted by how often they occur. */
async function measureRequests({ open, request }: Client, documents: string[]): Promise<Figure[]> {
  const times = {
    completion: [] as number[],
    hover: [] as number[],
    definition: [] as number[],
    references: [] as number[],
  }
  for (const [number, text] of documents.entries()) {
    const words = [...text.slice(text.indexOf('<Methods>')).matchAll(/\w{3,}(?=[ .:(;,)])/g)]
    const start = text.indexOf('<Methods>')
    for (let at = 0; at < WORDS_PER_DOCUMENT; at++) {
      const word = words[Math.floor((at * words.length) / WORDS_PER_DOCUMENT)]
      if (!word) continue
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
    if (lines >= 10_000) break
  }
  const header = 'public class Large\n{\n'
  const asXml = methods.map((source) => `<Method><Source><![CDATA[${source}]]></Source></Method>`).join('\n')
  const documents = {
    'Large.xpp': `${header}${methods.join('\n')}}\n`,
    'Large.xml': `<AxClass>\n<Declaration><![CDATA[${header}}]]></Declaration>\n${asXml}\n</AxClass>`,
  }
  const figures: Figure[] = []
  for (const [name, text] of Object.entries(documents)) {
    const times: number[] = []
    for (let change = 0; change < CHANGES; change++) {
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

function classFiles(root: string): string[] {
  return readdirSync(root, { withFileTypes: true })
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => join(root, name, name, 'AxClass'))
    .filter((folder) => existsSync(folder))
    .flatMap((folder) => readdirSync(folder).map((file) => join(folder, file)))
}

/** Reads the peak resident memory from /proc. Other systems get no figure. */
function peakMemory(pid: number): Figure[] {
  if (process.platform !== 'linux') return []
  const [, kilobytes] = /VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8')) ?? []
  const value = Number(kilobytes) / 1024
  return [{ name: 'peak memory of the server', value, unit: 'MB', aim: 250 }]
}
