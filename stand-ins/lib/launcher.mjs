import { accessSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

/**
 * Writes an executable that runs the stand-in `name`, and returns its path. Its calls are logged in
 * <path>.log.jsonl; its options are read from <path>.options.json at every call.
 */
export function writeLauncher(name, target, options = '{}') {
  const script = fileURLToPath(new URL(`../${name}.mjs`, import.meta.url))
  accessSync(script)

  // Windows can't run a script under the name of an .exe file, so there the launcher is a batch file.
  const isWindows = process.platform === 'win32'
  const path = resolve(isWindows ? `${target}.cmd` : target)
  const quote = (text) => `'${text.replaceAll("'", "'\\''")}'`
  const launcher = isWindows
    ? `@set "STAND_IN_PATH=%~f0"\r\n@"${process.execPath}" "${script}" %*\r\n`
    : `#!/bin/sh\nSTAND_IN_PATH=${quote(path)} exec ${quote(process.execPath)} ${quote(script)} "$@"\n`

  mkdirSync(dirname(path), { recursive: true })
  // The exclusive flag protects a real tool from being overwritten.
  writeFileSync(path, launcher, { mode: 0o755, flag: 'wx' })
  writeFileSync(`${path}.options.json`, options)
  writeFileSync(`${path}.log.jsonl`, '')
  return path
}
