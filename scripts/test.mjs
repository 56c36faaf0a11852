// npm test: types, style and every test, the ones in the real window included. Arguments go to the test runner.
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
// Without a shell, which would take the name of a test apart.
const vitest = join(projectRoot, 'node_modules', 'vitest', 'vitest.mjs')
run(process.execPath, [vitest, 'run', ...process.argv.slice(2)])
