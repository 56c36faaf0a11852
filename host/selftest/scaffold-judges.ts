/*
 * Judges the records of the extension dialogs and the package dialog. Both extension judges come
 * from one factory, which compares the opened file's folder, name and content with what the dialog
 * should have generated.
 */
import { CLASS_EXTENSION, type GeneratedFile, TABLE_EXTENSION } from './end-steps'
import type { Observed } from './probe-types'
import type { PackageRecord, ScaffoldRecord } from './records/scaffold'
import { check, type Verdict } from './verdict'

/**
 * Calling `extensionJudge` above its definition works because function declarations are hoisted; a
 * `const` arrow function would throw on load.
 */
export const judgeTableExtension = extensionJudge('table', TABLE_EXTENSION, 'selfTestNote')

export const judgeClassExtension = extensionJudge(
  'class',
  CLASS_EXTENSION,
  'ExtensionOf(classStr(SalesFormLetter))',
)

/** A package that could not be built passes too, provided that the user is shown the failure. */
export function judgePackage({ paletteAction, resultLine, error }: Observed<PackageRecord>): Verdict[] {
  return [
    check(
      paletteAction === 'registered',
      'palette action X++: Create Deployable Package… registered',
      'palette action xpp.createPackage not registered (B14)',
    ),
    check(
      Boolean(resultLine),
      `menu -> modal -> IPC -> visible result ("${resultLine?.slice(0, 120)}")`,
      `create-package flow silent (B14) — ${error ?? 'no result line'}`,
    ),
  ]
}

function extensionJudge(kind: string, { type, pattern }: GeneratedFile, content: string) {
  return ({ path, landedModel, openedContent }: Observed<ScaffoldRecord>): Verdict => {
    const [folder, file = ''] = landedModel?.split('/').slice(-2) ?? []
    return check(
      folder === type && pattern.test(file) && openedContent?.includes(content),
      `${kind} extension generated via "${path}" and opened in editor`,
      `${kind} extension flow`,
    )
  }
}
