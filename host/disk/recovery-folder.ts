import { tmpdir } from 'node:os'

let folder = tmpdir()

/** Sets where this process keeps what it needs to repair interrupted writes. Called once at start-up. */
export function setRecoveryFolder(path: string): void {
  folder = path
}

export const recoveryFolder = (): string => folder
