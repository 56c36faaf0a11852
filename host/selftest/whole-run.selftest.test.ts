/*
 * Starts the application in self-test mode as a separate process, on a copy of the metadata, and
 * checks the lines that it prints. The test waits for the main sequence to end, then for the
 * workspace check beside it, and compares all verdicts with the expected lines. At last it stops
 * the application and compares the metadata with a snapshot taken before the start.
 */
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { copyFolder } from '@tarn-forge/testing/copy-folder'
import { installStandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFailed, test } from 'vitest'
import { API_KEY_VARIABLE } from '../chat/chat-settings'
import { defaultAotRoot } from '../environment/default-root'
import { spawnHost } from '../testing/application'
import { startStandInServer } from '../testing/stand-in-server'
import { EXPECTED_LINES } from './expected-lines'

/**
 * Counts PASS, FAIL and SKIP lines together, so it has to change whenever a check is added or
 * removed.
 */
const CHECK_COUNT = 76
const PREFIX = '[selftest] '
const LAST_LINE = 'scaffold artifacts cleaned up'
/** A run takes under two minutes. The rest is for failing checks, which wait for their timeouts. */
const RUN_TIMEOUT_MS = 360_000
/** The workspace check runs beside the sequence, and normally ends long before it. */
const WORKSPACE_CHECK_TIMEOUT_MS = 20_000
/**
 * Longer than the wait for the run, so that the poll gives up first and its assertion is what gets
 * reported.
 */
const TEST_TIMEOUT_MS = RUN_TIMEOUT_MS + 60_000

test('the self-test passes and leaves the metadata as it was', { timeout: TEST_TIMEOUT_MS }, async () => {
  const aotRoot = tempFolder()
  copyFolder(defaultAotRoot(), aotRoot)
  // The user can have elements of the names that the checks generate.
  for (const [type, name] of [
    ['AxTableExtension', 'SalesTable.Extension'],
    ['AxClass', 'SalesFormLetter_Extension'],
  ])
    writeFileSync(
      join(aotRoot, `DemoFleet/DemoFleet/${type}/${name}.xml`),
      `<${type}><Name>${name}</Name></${type}>`,
    )
  // Taken after the two extra elements are written, so the run must also leave those as they are.
  const before = contentsOf(aotRoot)
  const env = { ...(await isolatedEnvironment()), XPP_SELFTEST: '1', XPP_AOT_ROOT: aotRoot }
  const { host, output, exited } = spawnHost(tempFolder(), env)
  onTestFailed(() => console.log(output()))
  const lines = () =>
    output()
      .split(/\r?\n/)
      .filter((line) => line.startsWith(PREFIX))
      .map((line) => line.slice(PREFIX.length))
  // Lists expected lines that are missing as well as those printed twice or more.
  const notPrintedOnce = () =>
    EXPECTED_LINES.filter((expected) => lines().filter((line) => matches(line, expected)).length !== 1)

  // Also true when the process has died, so a crash doesn't use up the whole timeout. The later
  // check for the last line then fails.
  const hasEnded = () => lines().includes(LAST_LINE) || host.exitCode !== null || host.signalCode !== null
  await expect.poll(hasEnded, { timeout: RUN_TIMEOUT_MS, interval: 250 }).toBe(true)
  await expect
    .poll(() => ({ unexpected: lines().filter(isUnexpected), notPrintedOnce: notPrintedOnce() }), {
      timeout: WORKSPACE_CHECK_TIMEOUT_MS,
    })
    .toEqual({ unexpected: [], notPrintedOnce: [] })
  expect(lines()).toContain(LAST_LINE)
  expect(lines().filter(isVerdict)).toHaveLength(CHECK_COUNT)
  expect(host.exitCode, 'the application keeps running').toBeNull()

  // The comparison waits for the exit, so that the application can't change files while they are
  // being hashed.
  host.kill('SIGTERM')
  await exited
  expect(contentsOf(aotRoot)).toEqual(before)
})

/** Keeps the run away from the developer's git configuration, API key and temporary files. */
async function isolatedEnvironment() {
  const tools = tempFolder({ gitconfig: '[user]\nname = Tester\nemail = tester@example.test\n' })
  installStandIn('pwsh', join(tools, 'pwsh'))
  const temp = tempFolder()
  return {
    PATH: `${tools}${delimiter}${process.env.PATH}`,
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_CONFIG_GLOBAL: join(tools, 'gitconfig'),
    [API_KEY_VARIABLE]: '',
    XPP_KIMI_BASE_URL: (await startStandInServer('chat-server')).baseUrl,
    TMPDIR: temp,
    TEMP: temp,
  }
}

const matches = (line: string, expected: string | RegExp) =>
  typeof expected === 'string' ? line === expected : expected.test(line)

const isVerdict = (line: string) => /^(PASS|FAIL|SKIP)\b/.test(line)

/**
 * A verdict is unexpected if it matches no expected line. Of the other lines just errors count,
 * such as "workspace ERROR" or a bare "ERROR"; a raw record such as "chat: {}" is let through.
 */
const isUnexpected = (line: string) =>
  isVerdict(line)
    ? !EXPECTED_LINES.some((expected) => matches(line, expected))
    : /^([\w-]+ )?ERROR\b/.test(line)

/** Maps the relative path of every file to its hash. Folders are listed too. */
function contentsOf(root: string): Record<string, string> {
  // The fixed word for folders makes an added or removed empty folder show up in the comparison
  // too.
  const describe = (path: string) =>
    statSync(path).isDirectory() ? 'folder' : createHash('sha256').update(readFileSync(path)).digest('hex')
  const relPaths = readdirSync(root, { recursive: true, encoding: 'utf8' })
  return Object.fromEntries(relPaths.map((relPath) => [relPath, describe(join(root, relPath))]))
}
