/*
 * Writes deploys to a ledger in temporary folders, then checks what its queries return and which
 * files are on disk. `setUp` uses one folder as both workspace and data folder unless a test
 * overrides that, and can place files there first to stand for a damaged or blocked ledger. `key`
 * supplies the environment and model that the runs share.
 */
import { readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { initDeployLedger, type LedgerResolvers } from './deploy-ledger'
import type { DeployRunRecord } from './ledger-entry'

const key = { envUrl: 'https://Dev.example/', configId: null, model: 'Fleet' }

function setUp(files: Record<string, string> = {}, resolvers: Partial<LedgerResolvers> = {}) {
  const root = tempFolder(files)
  const ledger = initDeployLedger({
    userDataDir: root,
    workspaceRoot: () => root,
    metadataRoot: () => null,
    ...resolvers,
  })
  return { ledger, folder: dirname(ledger.resolveLedgerPath()) }
}

test('a workspace whose state folder is a link to another folder has its history in the data folder', () => {
  const [outside, userDataDir] = [tempFolder(), tempFolder()]
  const workspace = tempFolder()
  symlinkSync(outside, join(workspace, '.tarn-forge'), 'junction')
  // The default place leads outside the workspace, so the path falls back to `deploy-ledger` in
  // the data folder and the link's target stays empty.
  const { ledger, folder } = setUp({}, { userDataDir, workspaceRoot: () => workspace })
  expect(
    ledger.recordDeploy({ ...key, outcome: 'succeeded', ts: '', packageHash: '', opId: 'a', project: null }),
  ).toBe(true)
  expect([dirname(folder), readdirSync(outside)]).toEqual([userDataDir, []])
})

test('only a success moves the anchor, which can be filtered by project', () => {
  const { ledger, folder } = setUp()
  ledger.recordDeploy({
    ...key,
    outcome: 'succeeded',
    ts: 'first',
    packageHash: 'h1',
    opId: 'a',
    project: 'Projects\\Sales.rnrproj',
  })
  ledger.recordDeploy({
    ...key,
    model: ' FLEET',
    outcome: 'detached',
    packageHash: 'h2',
    opId: 'b',
    project: null,
  })
  const anchor = (project?: string | null) =>
    ledger.lastSuccessfulDeploy('https://dev.example', '', 'fleet', { project })
  // The time and hash stay those of run `a`, though the id is that of the detached run.
  expect(anchor()).toMatchObject({ ts: 'first', packageHash: 'h1', opId: 'b' })
  expect(anchor('projects/sales.rnrproj')).toMatchObject({ ts: 'first', opId: 'a' })
  // `null` asks for deploys without a project, and the one such run didn't succeed.
  expect(anchor(null)).toBeNull()
  expect(readFileSync(join(folder, '.gitignore'), 'utf8')).toBe('*\n')
})

test('a deploy is one record from its start to its end', () => {
  const { ledger } = setUp()
  const runs = () =>
    ledger.listDeployHistory({}).runs.map(({ opId, outcome, error }) => [opId, outcome, error])
  // "interrupted" is stored in advance, in case the application ends first. While the process is
  // alive, the history shows "running" and hides the error.
  const record = (run: Partial<DeployRunRecord>) =>
    ledger.recordDeploy({ ...key, outcome: 'interrupted', opId: 'a', error: 'ended early', ...run })
  const ts = new Date().toISOString()
  record({ ts, processId: process.pid })
  expect(runs()).toEqual([['a', 'running', null]])
  // Another program can have got the id of the process since.
  record({ ts: '2001-01-01', processId: process.pid })
  expect(runs()).toEqual([['a', 'interrupted', 'ended early']])
  record({ outcome: 'succeeded', error: null })
  expect(runs()).toEqual([['a', 'succeeded', null]])
  // The time is recent, but no process with this id is expected to be running.
  record({ ts, processId: 2 ** 30, opId: 'b' })
  expect(runs()).toContainEqual(['b', 'interrupted', 'ended early'])
})

test('keeps 20 records for each key, and lists them newest first', () => {
  const { ledger } = setUp()
  // Of the 21 runs, 2000 is dropped, so index 0 is 2020 and index 19 is 2001. Offset 1 gives 2019,
  // and the limit of 0 is raised to 1.
  for (let year = 2000; year <= 2020; year++)
    ledger.recordDeploy({ ...key, outcome: 'failed', ts: `${year}`, dbSyncMode: 'Module' })
  ledger.recordDeploy({ ...key, model: 'Other', outcome: 'failed' })
  expect(ledger.listDeployHistory({ model: 'fleet', offset: 19 }).runs).toMatchObject([{ started: '2001' }])
  expect(ledger.listDeployHistory({ model: ' fleet ', offset: 1, limit: 0 })).toMatchObject({
    runs: [{ started: '2019', pipelineType: 'ude', environment: 'https://dev.example' }],
    total: 20,
  })
})

test.each(['not json', '{"version":2,"entries":{}}'])('a ledger holding %s is kept as a backup', (text) => {
  const { ledger, folder } = setUp({ '.tarn-forge/deploy-ledger.json': text })
  expect(ledger.listDeployHistory({}).total).toBe(0)
  // The first write must not destroy the old text, even though the ledger read as empty before it.
  expect(ledger.recordDeploy({ ...key, outcome: 'succeeded' })).toBe(true)
  const backups = readdirSync(folder).filter((name) => name.endsWith('.bak'))
  expect(backups.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([text])
  expect(ledger.listDeployHistory({}).total).toBe(1)
})

test('returns false when the ledger cannot be written', () => {
  // A file stands where the state folder should be, so the folder can't be created.
  const { ledger } = setUp({ '.tarn-forge': 'a file' })
  expect(ledger.recordDeploy({ ...key, outcome: 'succeeded' })).toBe(false)
})

test('a ledger that cannot be read is neither empty nor replaced', () => {
  // A folder in place of the ledger file makes reading fail. Taking that for an empty ledger would
  // let the next deploy replace the history.
  const { ledger, folder } = setUp({ '.tarn-forge/deploy-ledger.json/file.txt': '' })
  expect(() => ledger.listDeployHistory({})).toThrow("the ledger can't be read")
  expect(ledger.recordDeploy({ ...key, outcome: 'succeeded' })).toBe(false)
  expect(readdirSync(folder)).toEqual(['deploy-ledger.json'])
})

test('without a workspace, all spellings of a metadata root share one ledger', () => {
  const userDataDir = tempFolder()
  const pathFor = (root: string) =>
    setUp({}, { userDataDir, workspaceRoot: () => null, metadataRoot: () => root }).ledger.resolveLedgerPath()
  // Backslashes, case and the trailing slash are evened out before hashing, so both become
  // `c:/aos/packages`.
  expect(pathFor('C:\\Aos\\Packages\\')).toBe(pathFor('c:/aos/packages'))
  expect(pathFor('c:/other')).not.toBe(pathFor('c:/aos/packages'))
})
