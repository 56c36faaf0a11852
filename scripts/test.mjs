// npm test: types, style and every test, the ones in the real window included. Arguments go to the test runner.
import { spawnSync } from 'node:child_process'
import { prepare } from './prepare.mjs'
import { projectRoot } from './project.mjs'

await prepare()

const run = (command) => {
  const { status } = spawnSync(command, { cwd: projectRoot, stdio: 'inherit', shell: true })
  if (status !== 0) process.exit(status ?? 1)
}
run('npm run --silent check')
run(['npx vitest run', ...process.argv.slice(2)].join(' '))
