import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { listModelFolders } from '../aot/roots'
import { listDescriptors } from '../models/descriptors'
import type { WizardTarget } from './projects-judges'
import { printLine } from './verdict'

/** Returns the first model that is not Microsoft's and has a module folder, with its first module. */
export async function pickWizardScratchModel(root: string): Promise<WizardTarget | null> {
  for (const { name, modules } of await listModelFolders(root, printLine)) {
    const [module] = modules
    if (!module) continue
    const publisher = await readPublisher(root, name)
    const isMicrosoft = publisher === null ? /^application/i.test(name) : /microsoft/i.test(publisher)
    if (!isMicrosoft) return { model: name, module }
  }
  return null
}

/** Returns the text of the first Publisher element in the package's readable descriptors; it may be empty. */
async function readPublisher(root: string, packageFolder: string): Promise<string | null> {
  for (const { descriptorPath } of listDescriptors(root, packageFolder)) {
    const text = await readFile(join(root, descriptorPath), 'utf8').catch(() => '')
    const match = /<Publisher\s*(?:\/>|>([^<]*))/.exec(text)
    if (match) return match[1] ?? ''
  }
  return null
}
