#!/usr/bin/env node
// Stands in for ModelUtil.exe -convertToUnifiedPackage. It refuses an input that isn't in the all-in-one layout.
// Options: `delayMs`, `hang`, `exitCode` (fails with it), and `noOutput` (exits 0 without writing anything).
import { createWriteStream, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { setTimeout } from 'node:timers/promises'
import { openPromise } from 'yauzl'
import { beginCall, hangWithChild } from './lib/stand-in.mjs'

/**
 * The lazy group stops before exactly four numeric parts: "dynamicsax-Fleet.7.0.1.2.zip" gives
 * "Fleet". Without the g flag, test and exec keep no position between calls.
 */
const MODULE_ENTRY = /^AOSService\/Packages\/files\/dynamicsax-([^/]+?)(?:\.\d+){4}\.zip$/

const { args, options } = beginCall()
/**
 * The extra 2 skips the dash and the equals sign, so "-file=a.zip" is cut at 6 and leaves "a.zip".
 * An absent switch gives undefined, an empty one ''; both count as missing below.
 */
const switchValue = (name) => args.find((arg) => arg.startsWith(`-${name}=`))?.slice(name.length + 2)

try {
  const [input, output] = [switchValue('file'), switchValue('outputpath')]
  if (!args.includes('-convertToUnifiedPackage') || !input || !output)
    throw new Error('usage: ModelUtil.exe -convertToUnifiedPackage -file=<zip> -outputpath=<folder>')
  console.log(`Converting ${input}`)
  await setTimeout(options.delayMs ?? 0)
  if (options.hang) await hangWithChild()
  if (options.exitCode) throw new Error('the package could not be converted')
  if (!options.noOutput) await convert(input, output)
} catch (error) {
  console.error(`Error: ${error.message}`)
  // An exitCode of 0 doesn't trigger the failure above, and any other error then falls back to 1.
  process.exitCode = options.exitCode || 1
}

/**
 * Both layout checks come before the output folder is created, so a refused input leaves nothing
 * behind. A module without bin is noticed only after its copy is written, which leaves a partial
 * PackageAssets without ImportConfig.xml.
 */
async function convert(input, output) {
  const { zip, entries } = await openZip(input)
  const modules = entries.filter(({ fileName }) => MODULE_ENTRY.test(fileName))
  if (modules.length === 0) throw new Error('no module found in AOSService/Packages/files')
  if (!entries.some(({ fileName }) => fileName === 'HotfixInstallationInfo.xml'))
    throw new Error('HotfixInstallationInfo.xml not found')

  const assets = join(output, 'PackageAssets')
  mkdirSync(assets, { recursive: true })
  for (const entry of modules) {
    const module = MODULE_ENTRY.exec(entry.fileName)[1]
    const path = join(assets, `${module}_1_0_0_1_managed.zip`)
    // Awaited because the copy is reopened by its path next and must be complete by then.
    await pipeline(await zip.openReadStreamPromise(entry), createWriteStream(path))
    const inner = await openZip(path)
    if (!inner.entries.some(({ fileName }) => fileName.startsWith('bin/')))
      throw new Error(`module ${module} has no bin folder`)
  }
  writeFileSync(join(assets, 'ImportConfig.xml'), '<configdatastorage />\n')
  writeFileSync(join(output, 'TemplatePackage.dll'), 'stand-in')
  console.log(`Unified package written to ${output}`)
}

/**
 * With autoClose on, yauzl would close the file after the last entry is listed, and convert could
 * no longer open read streams on those entries.
 */
async function openZip(path) {
  const zip = await openPromise(path, { autoClose: false })
  const entries = []
  for await (const entry of zip.eachEntry()) entries.push(entry)
  return { zip, entries }
}
