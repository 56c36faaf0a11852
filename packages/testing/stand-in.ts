import { execFileSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { expect } from 'vitest'

export interface StandIn {
  /** The executable. On Windows it has ".cmd" appended. */
  path: string
  /** Every call so far, oldest first. */
  calls(): { args: string[]; cwd: string; pid: number }[]
  /** The entries of one kind that the script has written with `record`. */
  records<T>(kind: string): T[]
  /** Replaces the options for the following calls. */
  setOptions(options: object): void
  /** Waits until the script has called `hangWithChild`, and returns the ids of the hanging processes. */
  waitUntilHanging(): Promise<number[]>
}

const INSTALLER = fileURLToPath(new URL('../../stand-ins/lib/install.mjs', import.meta.url))

/** Installs `stand-ins/<name>.mjs` as an executable at `target`, which should be inside a `tempFolder`. */
export function installStandIn(name: string, target: string, options: object = {}): StandIn {
  const installerArgs = [INSTALLER, name, target, JSON.stringify(options)]
  return standInAt(execFileSync(process.execPath, installerArgs, { encoding: 'utf8' }).trim())
}

/** Gives access to the calls and options of a stand-in that is already installed. */
export function standInAt(path: string): StandIn {
  function records<T>(kind: string): T[] {
    const completeLines = readFileSync(`${path}.log.jsonl`, 'utf8').split('\n').slice(0, -1)
    const entries = completeLines.map((line): { kind: string; data: T } => JSON.parse(line))
    return entries.filter((entry) => entry.kind === kind).map(({ data }) => data)
  }

  return {
    path,
    calls: () => records('call'),
    records,
    setOptions: (newOptions) => writeFileSync(`${path}.options.json`, JSON.stringify(newOptions)),
    async waitUntilHanging() {
      await expect.poll(() => records('hang')).not.toEqual([])
      return records<number[]>('hang').flat()
    },
  }
}
