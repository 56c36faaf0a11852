import { readFile } from 'node:fs/promises'
import { builtFile } from '../app-folder'
import type { ShellWindow } from '../shell/desktop-shell'
import type { Observed } from './probe-types'

/** Longer than all the waits of any one probe together. */
const PROBE_TIMEOUT_MS = 150_000

/**
 * Returns a function that runs one of the probes declared by `Probes` in the window, as a user gesture. It rejects
 * if the probe throws or doesn't finish, or if the window closes.
 */
export function probeRunner<Probes extends { [Name in keyof Probes]: (...args: never[]) => unknown }>(
  window: ShellWindow,
) {
  return async <Name extends keyof Probes & string>(name: Name, ...args: Parameters<Probes[Name]>) => {
    // The bundle of page/probes.ts declares the variable `probes`; the wrapper keeps it out of the page's globals.
    const bundle = await readFile(builtFile('selftest-probes.js'), 'utf8')
    const script = `(() => {\n${bundle}\nreturn probes.${name}(...${JSON.stringify(args)})\n})()`
    let timer: NodeJS.Timeout | undefined
    const timeout = new Promise<never>((_, reject) => {
      timer = setTimeout(reject, PROBE_TIMEOUT_MS, new Error(`the probe ${name} did not finish`))
    })
    const record = await Promise.race([window.run(script), timeout]).finally(() => clearTimeout(timer))
    return (record ?? {}) as Observed<ReturnType<Probes[Name]>>
  }
}
