/*
 * Writes a model of about 1 GB to a temporary folder, then times packaging it with validation, and
 * rewriting that package for the unified conversion. The rewrite reads the zip that the first step
 * leaves behind, so their order is fixed. Copying and deflating the same files beforehand gives a
 * baseline for the speed of the machine. Memory and event loop delays are watched in this process
 * across both steps.
 */
import { randomBytes } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { cp, mkdir, readdir, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { pipeline } from 'node:stream/promises'
import { createDeflateRaw } from 'node:zlib'
import { removePath } from '@tarn-forge/common/remove-path'
import { detectToolchain } from '@tarn-forge/compile-bridge'
import { serializeModelDescriptor } from '@tarn-forge/xml-metadata/model-descriptor'
import { createBuildRecords } from '../host/build/build-records'
import { createDeployablePackage } from '../host/package/package-builder'
import { validateDeployablePackage } from '../host/package/package-validator'
import { rewriteForUnifiedConversion } from '../host/unified-package/conversion'
import { COMPRESSION_LEVEL } from '../host/zip/write-zip'
import { type Measure, time } from './figure'
import { inTempFolder } from './temp-folder'

const FILES = 5000
/** Every hundredth file is an assembly. Together they make 1 GB. */
const ASSEMBLY_BYTES = 15_000_000
/**
 * 50 assemblies of 15,000,000 bytes and 4,950 files of this size make 999,975,000 bytes.
 */
const SMALL_FILE_BYTES = 50_500

export const measure: Measure = () =>
  inTempFolder(async (root) => {
    const bin = await writeModel(join(root, 'Fleet'))
    const outputPath = join(root, 'package.zip')
    const baseline = await time(() => copyAndDeflate(bin, join(root, 'copy')))

    // Read after the baseline, so memory that the baseline still holds isn't counted as growth.
    const memoryBefore = process.memoryUsage.rss()
    let peakMemory = memoryBefore
    // The timer fires only when the event loop is free, so a peak within a long block can be
    // missed. Without unref it would keep the process alive if a step threw.
    const sampler = setInterval(() => {
      peakMemory = Math.max(peakMemory, process.memoryUsage.rss())
    }, 20).unref()
    const delays = monitorEventLoopDelay({ resolution: 1 })
    delays.enable()
    const records = createBuildRecords(join(root, 'records'))
    // Validation is part of the time, and an invalid package ends the benchmark instead of giving
    // figures.
    const create = await time(async () => {
      const templateZipPath = resolve('stand-ins/package-template')
      const request = { packageName: 'Fleet', version: '1', models: ['Fleet'], outputPath, templateZipPath }
      await createDeployablePackage(detectToolchain({ root }), request, { records })
      const { valid, problems } = await validateDeployablePackage(outputPath)
      if (!valid) throw new Error(problems.join('; '))
    })
    const rewrap = await time(async () => {
      const result = await rewriteForUnifiedConversion(outputPath, join(root, 'allinone.zip'))
      if (!result.ok) throw new Error(result.detail)
    })
    delays.disable()
    clearInterval(sampler)

    return [
      {
        name: 'creating and validating a package of 1 GB',
        value: create,
        unit: 'ms',
        baseline: { name: 'copy and zlib', value: baseline },
        aim: 1.5,
      },
      {
        name: 're-wrapping it for the converter',
        value: rewrap,
        unit: 'ms',
        baseline: { name: 'creating it', value: create },
        aim: 1.3,
      },
      { name: 'memory growth meanwhile', value: (peakMemory - memoryBefore) / 2 ** 20, unit: 'MB', aim: 150 },
      { name: 'longest pause meanwhile', value: delays.max / 1e6, unit: 'ms', aim: 100 },
    ]
  })

/** Returns the model's bin folder. Like real binaries, its files compress to about a third. */
async function writeModel(folder: string): Promise<string> {
  const bin = join(folder, 'bin')
  await mkdir(bin, { recursive: true })
  await mkdir(join(folder, 'Descriptor'))
  await writeFile(join(folder, 'Descriptor', 'Fleet.xml'), serializeModelDescriptor({ name: 'Fleet' }))
  const content = randomBytes(ASSEMBLY_BYTES)
  // Overwrites 32 of every 48 bytes with the same text. The 16 random bytes left hardly compress,
  // which gives the third.
  for (let offset = 0; offset < content.length; offset += 48)
    content.write('Dynamics.AX.Application.Fleet.Ax', offset)
  for (let index = 0; index < FILES; index++) {
    const size = index % 100 === 0 ? ASSEMBLY_BYTES : SMALL_FILE_BYTES
    // All files start with the same bytes, but each is longer than the 32 KB that deflate looks
    // back, so a repeated file doesn't shrink to nothing in the baseline's single stream.
    await writeFile(join(bin, `Fleet${index}.dll`), content.subarray(0, size))
  }
  return bin
}

async function copyAndDeflate(source: string, copy: string) {
  await cp(source, copy, { recursive: true })
  async function* contents() {
    for (const name of await readdir(copy)) yield* createReadStream(join(copy, name))
  }
  // Streams the files one after another through one compressor at the packager's own level, so the
  // gigabyte is never in memory at once.
  await pipeline(
    contents,
    createDeflateRaw({ level: COMPRESSION_LEVEL }),
    createWriteStream(`${copy}.deflate`),
  )
  await removePath(copy)
}
