/*
 * Plays through the choice of a metadata folder with scripted answers, and compares the question
 * asked, the environment and folder opened, and whether environment A kept its own folder. The
 * settings and the context are those of a test host, while the folders are real ones on disk,
 * because the chooser looks into them.
 */
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { followSettings } from '../environment/follow-settings'
import { environmentProfiles } from '../environment/stored-entries'
import { rootSwitchHost } from '../testing/root-switch-host'
import { createAotRootChooser } from './aot-root-chooser'

/**
 * Only "aos" contains a model, one level below in Packages, so choosing it is one level too high.
 * The others hold no packages and are taken as they are.
 */
const base = tempFolder({
  'a/x': '',
  'b/x': '',
  'c/x': '',
  'new/x': '',
  'aos/Packages/Own/Descriptor/Own.xml': '',
})
const profile = (name: string, folder: string) => ({
  kind: 'local-onebox',
  name,
  metadataRoot: join(base, folder),
})
const config = { name: 'mine', customMetadataFolder: join(base, 'c'), referenceMetadataFolders: [] }

/** Chooses a folder while A is active, and answers the question, if there is one, with the button of this label. */
async function choose(folder: string, answer: string, more: object = {}) {
  // B and B test share a folder, so choosing it finds two owners.
  const profiles = [profile('A', 'a'), profile('B', 'b'), profile('B test', 'b')]
  const host = rootSwitchHost({ environmentProfiles: profiles, activeEnvironmentProfile: 'A', ...more })
  let question: string | undefined
  const shell = {
    ...host.shell,
    chooseFolder: async () => join(base, folder),
    async showMessage({ message, buttons }: { message: string; buttons: string[] }) {
      // The temporary path is cut out, so the expected questions can use the short folder names.
      question = message.replaceAll(join(base, '/'), '')
      // "Select B test" is the second button and gives 1. A label that isn't offered gives -1,
      // which the chooser treats like a refusal.
      return buttons.indexOf(answer)
    },
  }
  const isStored = await createAotRootChooser({ ...host, shell }, followSettings(host))(host.window)
  // The chooser returns before the switch is done, so the open context can be read only after it.
  if (isStored) await expect.poll(() => host.switches).toHaveLength(1)
  const { environment, metadata } = host.openContext.current()
  const stored = host.settings.load()
  // Holds in every case: no answer may change the folder of B.
  expect(stored.environmentProfiles).toContainEqual(profile('B', 'b'))
  return {
    question,
    opened: isStored ? `${environment.name}: ${metadata.root.slice(base.length + 1)}` : undefined,
    ownFolder: isDeepStrictEqual(environmentProfiles.find(stored, 'A'), profile('A', 'a'))
      ? 'kept'
      : 'replaced',
  }
}

// Each row has the chosen folder, the answer, additional settings and the expected part of the
// result. Properties left out aren't compared, whereas an undefined question demands that none was
// asked. With an active metadata configuration, the question names its folder c instead of A's.
test.each<[string, string, object, object]>([
  [
    'new',
    'No',
    {},
    { question: 'Use new instead of a for environment A?', opened: undefined, ownFolder: 'kept' },
  ],
  ['new', 'Yes', {}, { opened: 'A: new', ownFolder: 'replaced' }],
  [
    'aos',
    'Cancel',
    {},
    { question: "aos isn't the folder that holds the packages", opened: undefined, ownFolder: 'kept' },
  ],
  ['a', '', {}, { question: undefined, opened: 'A: a', ownFolder: 'kept' }],
  ['b', 'Cancel', {}, { question: 'b belongs to environment B and B test', opened: undefined }],
  ['b', 'Select B test', {}, { opened: 'B test: b', ownFolder: 'kept' }],
  [
    'new',
    'No',
    { metadataConfigs: [config], activeMetadataConfig: 'mine' },
    { question: 'Use new instead of c for metadata configuration mine?', opened: undefined },
  ],
  [
    'b',
    'Select B',
    { metadataConfigs: [config], activeMetadataConfig: 'mine' },
    { opened: 'B: b', ownFolder: 'kept' },
  ],
])('chosen: %s; answered: %s', async (folder, answer, more, expected) => {
  expect(await choose(folder, answer, more)).toMatchObject(expected)
})
