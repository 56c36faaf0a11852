import { MAX_ELEMENT_NAME_LENGTH, withNameEnd } from '@tarn-forge/common/xpp-names'
import type { ScaffoldKind } from '@tarn-forge/scaffolding'

/** More elements of one kind than a target ever has. */
const MAX_NUMBER = 99

/** Returns the target's first name for which `isTaken` is false: the plain one, or one with a number. */
export async function pickFreeName(
  kind: ScaffoldKind,
  target: string,
  isTaken: (name: string) => Promise<boolean>,
): Promise<string> {
  for (let number = 0; number < MAX_NUMBER; number++) {
    const name = nameFor(kind, target, number || '')
    if (!(await isTaken(name))) return name
  }
  return nameFor(kind, target, MAX_NUMBER)
}

export function extensionElementType(kind: ScaffoldKind): string {
  return kind === 'tableExtension' ? 'AxTableExtension' : 'AxClass'
}

function nameFor(kind: ScaffoldKind, target: string, number: number | ''): string {
  if (kind === 'tableExtension') {
    // The whole name of the table has to stay.
    const room = MAX_ELEMENT_NAME_LENGTH - `${target}.${number}`.length
    return `${target}.${'Extension'.slice(0, Math.max(room, 1))}${number}`
  }
  // The platform recognizes extension classes by the end of their name.
  return withNameEnd(target, kind === 'eventHandler' ? `EventHandler${number}` : `${number}_Extension`)
}
