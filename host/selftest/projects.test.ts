/*
 * Tests the judges of the project probes without a page, and the choice of a scratch model against
 * temporary folders. A shared helper takes a good record for each judge and derives the bad ones
 * from it, so a judge that ignores one of the fields is caught. The fixtures therefore contain
 * only fields that the judge needs.
 */
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import {
  judgeExtensionFlow,
  judgeOpenProject,
  judgeProjectEvent,
  judgeProjectsPane,
  judgeProjectWizard,
  judgeWizardCommit,
  judgeWizardEntry,
  wizardEnumPath,
} from './projects-judges'
import type { Verdict } from './verdict'
import { pickWizardScratchModel } from './wizard-scratch-model'

/** The record must pass, and fail with any field missing, with only an error, and with each of the wrong values. */
function testJudge<R extends object>(
  name: string,
  judge: (record: R) => Verdict,
  good: NoInfer<R>,
  wrong: NoInfer<R>[] = [],
) {
  test(`${name} passes only for a complete and correct record`, () => {
    expect(judge(good).outcome).toBe('PASS')
    // Gives one record for each field, with just that field undefined. The project event's two
    // fields give two records: one without `opened` and one without `dismissed`.
    const withMissingField = Object.keys(good).map((field) => ({ ...good, [field]: undefined }))
    const withWrongValue = wrong.map((change) => ({ ...good, ...change }))
    // `JSON.stringify` omits undefined fields, so the message of a failed expectation shows which
    // one the judge overlooked.
    for (const record of [...withMissingField, ...withWrongValue, { error: 'broken' } as R])
      expect(judge(record).outcome, JSON.stringify(record)).toBe('FAIL')
  })
}

const dialog = { opened: true, dismissed: true }
const fields = { hasName: true, hasModel: true, hasLocation: true, hasBrowse: true, hasSeedAi: true }
testJudge('the project dialog', judgeProjectWizard, { ...dialog, ...fields }, [{ hasSeedAi: false }])
testJudge('the project event', judgeProjectEvent, dialog, [{ dismissed: false }])
testJudge('Open Project', judgeOpenProject, { overlayOpen: false }, [{ overlayOpen: true }])
testJudge('the wizard entry', judgeWizardEntry, { ipcReady: true, uiOpened: true }, [{ uiOpened: false }])

const menuItems = [
  'Open',
  'Open to the Side',
  'Copy AOT Name',
  'Copy Path',
  'Remove from Project (keeps file)',
]
// `slice(1)` removes `Open` but keeps `Open to the Side`, which proves that menu texts are
// compared whole. `slice(0, -1)` removes the last item, the one that is matched by its prefix. The
// first variant has the right modes in the wrong order.
testJudge(
  'the Projects view',
  judgeProjectsPane,
  {
    classIcon: true,
    tableIcon: true,
    aiNode: true,
    groupingModes: ['folder', 'type', 'location', 'kind'],
    menuItems,
    folderNode: true,
    folderMenuItems: ['Rename Folder…', 'Delete Folder'],
    typeGroups: ['Class (1)', 'Table (1)'],
    persistedGrouping: 'type',
    hookAdded: true,
  },
  [
    { groupingModes: ['type', 'folder', 'location', 'kind'] },
    { menuItems: menuItems.slice(1) },
    { menuItems: menuItems.slice(0, -1) },
    { typeGroups: ['Data (1)'] },
    { persistedGrouping: 'folder' },
    { hookAdded: false },
  ],
)

// The last variant has an open document for the same table, but in another model's folder. It must
// fail, because the folder is what identifies the new extension.
testJudge(
  'the extension flow',
  judgeExtensionFlow,
  {
    rowPresent: true,
    anchor: { source: 'project', activeModel: 'SelftestExt' },
    cardShown: true,
    cardText: 'Model reference required',
    refsAfter: ['ApplicationSuite'],
    projectElements: ['SalesTable.Extension1'],
    openUris: ['file:///aot/SelftestExt/SelftestExt/AxTableExtension/SalesTable.Extension1.xml'],
  },
  [
    { anchor: { source: 'setting', activeModel: 'SelftestExt' } },
    { refsAfter: [] },
    { refsAfter: ['ApplicationSuite', 'DemoFleet'] },
    { projectElements: [] },
    { openUris: ['file:///aot/ApplicationSuite/Foundation/AxTableExtension/SalesTable.Extension.xml'] },
  ],
)

const target = { model: 'Fleet', module: 'Core' }
const xml = '<AxEnum><Name>SelfTestWizardStatus</Name></AxEnum>'
const file = {
  methodSources: [],
  declaration: '',
  relPath: wizardEnumPath(target),
  axFolder: 'AxEnum',
  fileName: 'SelfTestWizardStatus.xml',
  xml,
}
// The judge takes the text on disk as a separate argument. Carrying it in the record as `onDisk`
// lets the helper remove or change it like any other field; undefined becomes null, which stands
// for a file that does not exist. The last variant differs from the preview by one line break.
testJudge(
  'the wizard commit',
  (record: Parameters<typeof judgeWizardCommit>[0] & { onDisk?: string }) =>
    judgeWizardCommit(record, target, record.onDisk ?? null),
  {
    preview: { ok: true, files: [file], existing: [] },
    commit: { ok: true, files: [] },
    recommit: { ok: false, reason: 'exists' },
    onDisk: xml,
  },
  [
    { preview: { ok: true, files: [{ ...file, relPath: 'elsewhere.xml' }], existing: [] } },
    { commit: { ok: false, reason: 'read-only' } },
    { recommit: { ok: true, files: [] } },
    { onDisk: `${xml}\n` },
  ],
)

// The columns are the model's name, the publisher element in its descriptor and whether the model
// may be chosen. The second row shows that the publisher is compared without regard to case. The
// two `ApplicationFleet` rows show that the name counts only if the element is absent: an empty
// element is enough to make the model eligible.
test.each([
  ['Fleet', '<Publisher>Contoso</Publisher>', true],
  ['Fleet', '<Publisher>MICROSOFT Corporation</Publisher>', false],
  ['Fleet', '', true],
  ['ApplicationFleet', '', false],
  ['ApplicationFleet', '<Publisher></Publisher>', true],
])('%s with "%s" is a scratch model: %s', async (model, publisher, isChosen) => {
  // `AaNoModule` comes first by name and has a descriptor but no module folder, so the search has
  // to pass over it. The other descriptor's upper-case extension must be recognised as well.
  const root = tempFolder({
    'AaNoModule/Descriptor/AaNoModule.xml': '<AxModelInfo/>',
    [`${model}/Descriptor/${model}.XML`]: `<AxModelInfo>${publisher}</AxModelInfo>`,
    [`${model}/Core/AxEnum/Status.xml`]: '',
  })
  expect(await pickWizardScratchModel(root)).toEqual(isChosen ? { model, module: 'Core' } : null)
})
