/*
 * Drives the deploy and sync commands in a browser page: an event starts the command, the dialog
 * is confirmed or cancelled, and the build output is read. The entries of `answers` stand in for
 * the host's replies. All tests share one page, so what one of them sets holds for those after it.
 * The order matters: the first tests run against a OneBox environment, the next one switches to
 * UDE, and the rest expect the wording of the UDE dialog.
 */
import type { EnvironmentProfile } from '@tarn-forge/environment'
import { expect, test } from 'vitest'
import type { ModelRecord } from '../../host/models/channels'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as start from './start'

/**
 * Gives only the type. The function is a global in the page, where the callbacks of `evaluate`
 * run.
 */
declare const { startDeploy }: typeof start

const page = await openWorkbenchWith('deploy/start')
await page.evaluate(() => {
  startDeploy(workbench)
  answers['context.get'] = {
    number: 1,
    environment: { kind: 'local-onebox', name: 'vm', metadataRoot: 'K:\\Packages' },
    root: 'K:\\Packages',
    otherFolder: null,
    workspace: null,
  }
  // The package `ZModel` doesn't contain the model `ZModel`, which belongs to the package `Z`.
  // Using the model's name as that of the package would therefore fail the test.
  answers['aot.listModels'] = [
    { name: 'A', modules: ['A'] },
    { name: 'Z', modules: ['ZModel'] },
    { name: 'ZModel', modules: ['Other'] },
  ]
  answers['models.list'] = { ok: true, models: [{ name: 'ZModel', packageFolder: 'Z' } as ModelRecord] }
  // Written in lower case, so the model must be found regardless of case.
  answers['activeModel.get'] = { activeModel: 'zmodel', source: 'project' }
})

const textOf = (selector: string) => page.$eval(selector, (element) => element.textContent)
const confirm = () => page.$eval('#scaffold-ok', (button) => (button as HTMLElement).click())

async function open(event: string) {
  // The event's name is passed as an argument because the callback runs in the page and can't see
  // the variables of this function.
  await page.evaluate((event) => dispatchEvent(new CustomEvent(event)), event)
  await page.waitForSelector('#scaffold-ok')
}

// The operations themselves have no answer here, so their calls reject and the error must end up
// in the drawer.
test.each([
  ['xpp:deploy', /deploy pipeline started for Z\.\.\.\ndeploy failed: .+\n$/],
  ['xpp:db-sync', /starting database sync for Z\.\.\.\ndatabase sync failed: .+\n$/],
])("%s acts on the active model's package, and reports a rejected call", async (event, lines) => {
  await open(event)
  // Both OneBox texts have the quoted package right before a question mark, so one check fits the
  // two commands.
  expect(await textOf('#scaffold-dialog')).toContain('"Z"?')
  await confirm()
  await expect.poll(() => textOf('#build-output')).toMatch(lines)
})

test('a failed UDE deploy shows its error, the notice about server logs and the operation log', async () => {
  await page.evaluate(() => {
    const environment: EnvironmentProfile = {
      kind: 'ude',
      name: 'cloud',
      dataverseUrl: 'https://org',
      fnoUrl: '',
      metadataRoot: '',
      authProfile: { method: 'device-code' },
    }
    // `env.active` decides whether the operation log is read, and `context.get` decides which
    // dialog opens. Both must name the UDE environment.
    answers['env.active'] = environment
    answers['context.get'] = {
      number: 2,
      environment,
      root: 'K:\\Packages',
      otherFolder: 'another folder is open',
      workspace: null,
    }
    answers['deploy.lastDeploy'] = {
      ok: true,
      last: {
        ts: 'noon',
        packageHash: '0123456789abcdef',
        correlationIds: [],
        opId: null,
        dbSyncMode: null,
        modules: [],
      },
    }
    // The notice about server logs needs both this failed stage and the enabled setting in the
    // next answer.
    answers['deploy.run'] = { stage: 'failed', error: 'no pac', module: 'Z', steps: [] }
    answers['deploy.udeOptions'] = { ok: true, options: { autoDownloadLogsOnFailure: true } }
    answers['status.channelEntries'] = [
      {
        ts: '2026-01-02T03:04:05.000Z',
        level: 'error',
        msg: 'lost',
        opId: 'op1',
        correlationIds: ['a', 'b'],
      },
    ]
  })
  await open('xpp:deploy')
  await page.select('#deploy-dbsync-select', 'Module')
  // The pattern also checks the order: the folder warning, the text with the newly selected mode,
  // then the last deploy with its shortened hash.
  expect(await textOf('#scaffold-dialog .dialog-body')).toMatch(
    /^another folder is open.*sync: Module\. .*noon \(package sha256 0123456789ab…\)/,
  )
  await confirm()
  await page.waitForSelector('.ude-operation-log')
  expect(await textOf('#build-output')).toMatch(/deploy failed: no pac\nauto-download server logs/)
  // Only the seconds are fixed, since hours and minutes depend on the time zone of the machine.
  expect(await textOf('.ude-operation-log pre')).toMatch(/^\d\d:\d\d:05 \[error\] op:op1 corr:a,b lost$/)
})

test("without an active model, the first package that isn't Microsoft's is proposed", async () => {
  await page.evaluate(() => {
    const model = (packageFolder: string, microsoft: boolean) => ({ packageFolder, microsoft }) as ModelRecord
    answers['models.list'] = { ok: true, models: [model('A', true), model('Z', false)] }
    answers['activeModel.get'] = { activeModel: null, source: null }
  })
  await open('xpp:deploy')
  expect(await textOf('#scaffold-dialog')).toContain('Deploy "Z" to')
})

test('without an active model, the package is that of the open repository, or the user chooses', async () => {
  const setModels = (workspacePackages: string[]) =>
    page.evaluate((workspacePackages) => {
      const model = (packageFolder: string, flags: Partial<ModelRecord> = {}) =>
        ({ packageFolder, isInWorkspace: workspacePackages.includes(packageFolder), ...flags }) as ModelRecord
      answers['models.list'] = {
        ok: true,
        models: [model('A', { isPrebuilt: true }), model('B'), model('C')],
      }
      answers['aot.root'] = 'K:\\Packages'
    }, workspacePackages)
  await setModels(['C'])
  await open('xpp:deploy')
  expect(await textOf('#scaffold-dialog')).toContain('Deploy "C" to')
  // Closes the dialog before the next command, so that the later wait for `#scaffold-ok` finds the
  // button of the new one.
  await page.keyboard.press('Escape')

  await setModels([])
  // `open` isn't used here, as it waits for the confirmation, which appears only after a package
  // has been chosen.
  await page.evaluate(() => dispatchEvent(new CustomEvent('xpp:deploy')))
  // With no package in the workspace there is no good guess, so the prompt is selected and the
  // button starts out disabled. The prebuilt package `A` isn't offered.
  await page.waitForSelector('#deploy-package-ok:disabled')
  expect(await page.$$eval('#deploy-package-select option', (all) => all.map(({ value }) => value))).toEqual([
    '',
    'B',
    'C',
  ])
  await page.select('#deploy-package-select', 'B')
  await page.click('#deploy-package-ok')
  await page.waitForSelector('#scaffold-ok')
  expect(await textOf('#scaffold-dialog')).toContain('Deploy "B" to')
  await page.keyboard.press('Escape')

  // The only model is a prebuilt one, so there is no package to propose. `aot.listModels` still
  // names some, which selects this message instead of "no models indexed".
  await page.evaluate(() => {
    const models = [{ packageFolder: 'A', isPrebuilt: true } as ModelRecord]
    answers['models.list'] = { ok: true, models }
    dispatchEvent(new CustomEvent('xpp:deploy'))
  })
  // The output still holds the lines of earlier tests, so `^` needs the `m` flag to match at the
  // start of a later line.
  await expect.poll(() => textOf('#build-output')).toMatch(/^deploy: no package of your own/m)
})
