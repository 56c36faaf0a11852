/*
 * Compares extractZip with the platform's own unpacking tool on one archive of the metadata files,
 * and tracks the memory of this process meanwhile. The archive is finished before the first
 * timing, so packing is in neither time. The two unpackers take turns, three times each, and every
 * run gets a folder of its own, so none meets the files of an earlier one. The medians are
 * reported.
 */
import { createWriteStream } from 'node:fs'
import { mkdir, readdir } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { runProcess } from '@tarn-forge/process-runner'
import { ZipFile } from 'yazl'
import { extractZip } from '../host/zip/extract-zip'
import { type Measure, median, time } from './figure'
import { metadataFolder } from './metadata-folder'
import { inTempFolder } from './temp-folder'

const RUNS = 3
/** Windows has no unzip, but its tar reads zip archives. */
const TOOL = process.platform === 'win32' ? 'tar' : 'unzip'

export const measure: Measure = ({ files }) =>
  inTempFolder(async (folder) => {
    const archive = join(folder, 'metadata.zip')
    await zipFolder(await metadataFolder(files), archive)

    const memoryBefore = process.memoryUsage.rss()
    let peakMemory = memoryBefore
    // A sample is taken only when the event loop is free, so a peak within a synchronous stretch
    // can be missed. The baseline tool is another process, whose memory doesn't count.
    const sampler = setInterval(() => {
      peakMemory = Math.max(peakMemory, process.memoryUsage.rss())
    }, 20)
    const own: number[] = []
    const baseline: number[] = []
    for (let run = 0; run < RUNS; run++) {
      own.push(await time(() => extractZip(archive, join(folder, `own${run}`))))
      baseline.push(await time(() => unpackWithTool(archive, join(folder, `tool${run}`))))
    }
    clearInterval(sampler)

    return [
      {
        name: `unpacking ${files} files`,
        value: median(own),
        unit: 'ms',
        baseline: { name: TOOL, value: median(baseline) },
        aim: 2,
      },
      { name: 'memory growth meanwhile', value: (peakMemory - memoryBefore) / 2 ** 20, unit: 'MB', aim: 100 },
    ]
  })

async function unpackWithTool(archive: string, folder: string): Promise<void> {
  // The tool gets no target folder and unpacks into its working directory, which has to exist
  // before the process starts.
  await mkdir(folder)
  const { exitCode } = await runProcess(TOOL, [TOOL === 'tar' ? '-xf' : '-q', archive], { cwd: folder })
  if (exitCode !== 0) throw new Error(`the baseline needs a working ${TOOL}`)
}

async function zipFolder(folder: string, archive: string): Promise<void> {
  const zip = new ZipFile()
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name)
    // Folders get no entry of their own, so an empty one is missing from the archive.
    if (entry.isFile()) zip.addFile(path, relative(folder, path))
  }
  // Without this the output stream would never end, and the pipeline would wait forever.
  zip.end()
  await pipeline(zip.outputStream, createWriteStream(archive))
}
