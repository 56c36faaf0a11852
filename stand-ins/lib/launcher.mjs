import { accessSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

/**
 * Writes an executable that runs the stand-in `name`, and returns its path. Its calls are logged in
 * <path>.log.jsonl; its options are read from <path>.options.json at every call.
 */
export function writeLauncher(name, target, options = '{}') {
  const script = fileURLToPath(new URL(`../${name}.mjs`, import.meta.url))
  accessSync(script)

  // Windows can't run a script under the name of an .exe file, so there the launcher is a batch file. It reads those in
  // the console's code page, so a path with a letter such as "ö" is in a script of its own, as an encoded URL.
  const isWindows = process.platform === 'win32'
  const path = resolve(isWindows ? `${target}.cmd` : target)
  const quote = (text) => `'${text.replaceAll("'", "'\\''")}'`
  const launcher = isWindows
    ? `@set "STAND_IN_PATH=%~f0"\r\n@"${isAscii(process.execPath) ? process.execPath : 'node'}" "%~f0.mjs" %*\r\n`
    : `#!/bin/sh\nSTAND_IN_PATH=${quote(path)} exec ${quote(process.execPath)} ${quote(script)} "$@"\n`

  mkdirSync(dirname(path), { recursive: true })
  // The exclusive flag protects a real tool from being overwritten.
  writeFileSync(path, launcher, { mode: 0o755, flag: 'wx' })
  if (isWindows) writeFileSync(`${path}.mjs`, `import ${JSON.stringify(pathToFileURL(script))}\n`)
  writeFileSync(`${path}.options.json`, options)
  writeFileSync(`${path}.log.jsonl`, '')
  return path
}

const isAscii = (text) => /^[ -~]*$/.test(text)
