import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { compareVersions } from '../update/versions'

export interface SysTestConsole {
  kind: 'systestconsole'
  exePath: string
  binDir: string
  /** From the file name; null for a plain SysTestConsole.exe. */
  version: string | null
  /** Without System.ValueTuple.dll the runner crashes about two minutes into its start-up. */
  valueTupleAssemblyPresent: boolean
}

/** What this machine offers for running tests. vstest.console is only reported, never run. */
export type TestChannel = SysTestConsole | { kind: 'none'; reason: string; vstestConsolePath: string | null }

const RUNNER_NAME = /^SysTestConsole(?:\.([\d.]+))?\.exe$/i
const VSTEST_IN_EDITION = 'Common7/IDE/CommonExtensions/Microsoft/TestWindow/vstest.console.exe'

/** `packagesPath` is the folder with the tools, which can be another one than the metadata root. */
export async function detectTestChannel(
  packagesPath: string,
  metadataRoot: string,
  env = process.env,
): Promise<TestChannel> {
  const binDir = join(packagesPath, 'bin')
  const runner = await findSysTestConsole(binDir)
  if (runner) return runner
  const searched = packagesPath === metadataRoot ? "the AOT root's bin folder" : binDir
  const reason = `SysTestConsole.exe not found under ${searched} — X++ tests only run on a D365 F&O onebox/dev VM`
  return { kind: 'none', reason, vstestConsolePath: await findVsTestConsole(env) }
}

/** Returns the runner with the highest version; any version is higher than none. */
async function findSysTestConsole(binDir: string): Promise<SysTestConsole | null> {
  let best: { name: string; version: string | null } | undefined
  for (const name of await listDir(binDir)) {
    const match = RUNNER_NAME.exec(name)
    if (!match) continue
    const version = match[1] ?? null
    if (!best || (version && (!best.version || compareVersions(version, best.version) > 0)))
      best = { name, version }
  }
  if (!best) return null
  return {
    kind: 'systestconsole',
    exePath: join(binDir, best.name),
    binDir,
    version: best.version,
    valueTupleAssemblyPresent: existsSync(join(binDir, 'System.ValueTuple.dll')),
  }
}

async function findVsTestConsole(env: NodeJS.ProcessEnv): Promise<string | null> {
  const programFolders = new Set([
    env.ProgramFiles ?? 'C:\\Program Files',
    env['ProgramFiles(x86)'] ?? 'C:\\Program Files (x86)',
  ])
  for (const programFolder of programFolders) {
    const visualStudio = join(programFolder, 'Microsoft Visual Studio')
    for (const version of await listDir(visualStudio)) {
      for (const edition of await listDir(join(visualStudio, version))) {
        const candidate = join(visualStudio, version, edition, VSTEST_IN_EDITION)
        if (existsSync(candidate)) return candidate
      }
    }
  }
  return null
}

/** A folder that is missing or unreadable holds no usable tool. */
function listDir(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => [])
}
