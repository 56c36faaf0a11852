// Installs a stand-in where the application looks for the real tool, and prints the path of the launcher.
// Its calls are logged in <path>.log.jsonl; its options are read from <path>.options.json at every call.
import { accessSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

const [name, target, options = '{}'] = process.argv.slice(2)
if (!target) {
  console.error('usage: npm run stand-in -- <stand-in> <path of the tool> [options as JSON]')
  process.exit(2)
}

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
console.log(path)
