import type { Observed } from './probe-types'
import type { PackageRecord, ScaffoldRecord } from './records/scaffold'
import { check, type Verdict } from './verdict'

export const judgeTableExtension = extensionJudge(
  'table',
  /AxTableExtension\/SalesTable\.Extension\d*\.xml/,
  'selfTestNote',
)

export const judgeClassExtension = extensionJudge(
  'class',
  /AxClass\/SalesFormLetter_Extension\d*\.xml/,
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

/** The generated name has a number if the user has an extension of the usual name. */
function extensionJudge(kind: string, file: RegExp, content: string) {
  return ({ path, landedModel, openedContent }: Observed<ScaffoldRecord>): Verdict =>
    check(
      file.test(landedModel ?? '') && openedContent?.includes(content),
      `${kind} extension generated via "${path}" and opened in editor`,
      `${kind} extension flow`,
    )
}
