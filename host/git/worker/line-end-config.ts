import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { openDefaultConfig } from 'es-git'
import { replaceFileSync } from '../../disk/replace-file'
import { createRunFolder } from '../../disk/run-folder'

/** The values of `core.autocrlf` that convert: both ways, or only to LF when a file is staged. */
export type LineEndConversion = 'true' | 'input'

let folder: string | undefined
/** Includes the file that ours replaces. */
let userConfig = ''
/** By git directory. */
const conversions = new Map<string, LineEndConversion>()

/**
 * Prepares libgit2 for repositories whose line ends were converted by a git that is not installed for everybody: those
 * in Visual Studio and GitHub Desktop have `core.autocrlf=true` in a configuration of their own. libgit2 takes settings
 * only from files, and looks for their folders once, at its first use. So this must come before that. It puts a file of
 * ours in the place of the user's second configuration file, and includes that.
 */
export async function prepareLineEndConfig(): Promise<void> {
  const own = await createRunFolder('xpp-git-config-')
  mkdirSync(join(own, 'git'))
  for (const value of ['true', 'input'])
    writeFileSync(join(own, 'git', value), `[core]\n\tautocrlf = ${value}\n`)
  const { XDG_CONFIG_HOME, APPDATA, LOCALAPPDATA, HOME, USERPROFILE } = process.env
  const homes = [HOME, USERPROFILE].map((home) => home && join(home, '.config'))
  const replaced = [XDG_CONFIG_HOME, APPDATA, LOCALAPPDATA, ...homes]
    .filter((parent) => !!parent)
    .map((parent) => join(parent!, 'git', 'config'))
    .find(existsSync)
  userConfig = replaced ? `[include]\n\tpath = ${quote(replaced)}\n` : ''
  folder = own
  writeConfig()

  process.env.XDG_CONFIG_HOME = own
  openDefaultConfig()
  if (XDG_CONFIG_HOME === undefined) delete process.env.XDG_CONFIG_HOME
  else process.env.XDG_CONFIG_HOME = XDG_CONFIG_HOME
}

/** Whether `setConversion` has an effect. */
export const canConvert = () => folder !== undefined

/** Takes effect when the repository is opened again. Returns false if nothing has changed. */
export function setConversion(gitDir: string, conversion: LineEndConversion | undefined): boolean {
  if (conversions.get(gitDir) === conversion) return false
  if (conversion) conversions.set(gitDir, conversion)
  else conversions.delete(gitDir)
  writeConfig()
  return true
}

export const conversionOf = (gitDir: string) => conversions.get(gitDir)

function writeConfig() {
  if (!folder) return
  const sections = [...conversions].map(([gitDir, conversion]) => {
    // The condition is a pattern, in which "?" stands for any character.
    const pattern = gitDir
      .replaceAll('\\', '/')
      .replace(/\/$/, '')
      .replace(/[[\]*]/g, '?')
    return `[includeIf ${quote(`gitdir/i:${pattern}`)}]\n\tpath = ${conversion}\n`
  })
  // Another repository may be opened in the background meanwhile.
  replaceFileSync(join(folder, 'git', 'config'), userConfig + sections.join(''))
}

const quote = (text: string) => JSON.stringify(text.replaceAll('\\', '/'))
