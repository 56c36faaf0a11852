// npm test: checks types and style, then runs all tests, including the window tests. Arguments go to Vitest.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { prepare } from './prepare.mjs'
import { projectRoot } from './project.mjs'

await prepare()

const run = (program, args = [], shell = false) => {
  const { status } = spawnSync(program, args, { cwd: projectRoot, stdio: 'inherit', shell })
  if (status !== 0) process.exit(status ?? 1)
}
run('npm run --silent check', [], true)
// No shell here: it would split test names that contain spaces.
const vitest = join(projectRoot, 'node_modules', 'vitest', 'vitest.mjs')
run(process.execPath, [vitest, 'run', ...process.argv.slice(2)])
