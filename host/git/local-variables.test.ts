/*
 * Takes the expected names from the installed git, so the test fails when git lists a local
 * variable that `removeLocalGitVariables` does not delete.
 */
import { execFileSync } from 'node:child_process'
import { afterEach, expect, test, vi } from 'vitest'
import { removeLocalGitVariables } from './local-variables'

afterEach(() => vi.unstubAllEnvs())

test('of the variables that tie git to one repository, only the settings of the user stay', () => {
  const names = execFileSync('git', ['rev-parse', '--local-env-vars'], { encoding: 'utf8' })
    .trim()
    .split('\n')
  for (const name of names) vi.stubEnv(name, '1')
  removeLocalGitVariables()
  expect(names.filter((name) => name in process.env)).toEqual(['GIT_CONFIG_COUNT'])
})
