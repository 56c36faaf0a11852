/*
 * Turns the save probes' records and the file's text on disk into verdicts. The caller reads the
 * file, so nothing here does any I/O. A plain save gives one verdict, while a build's save gives
 * three, so a missing flush, a wrong file and a misleading build message show up separately.
 */
import type { Observed } from './probe-types'
import { DIRTY_BUILD_TEXT, SAVE_TEST_TEXT, type SaveBeforeBuildRecord } from './records/save'
import { check, type Verdict } from './verdict'

interface FileOnDisk {
  path: string
  /** Null if the file could not be read. */
  text: string | null
}

export function judgeSave(
  { dirtyBefore, dirtyAfter }: { dirtyBefore?: boolean; dirtyAfter?: boolean },
  { path, text }: FileOnDisk,
): Verdict {
  const written = text === SAVE_TEST_TEXT
  // `dirtyAfter` must be exactly false, so a record that lacks the field fails.
  return check(
    dirtyBefore && dirtyAfter === false && written,
    `save flow wrote ${path} (dirty -> saved, content on disk)`,
    `save flow (dirtyBefore=${dirtyBefore} dirtyAfter=${dirtyAfter} written=${written})`,
  )
}

export function judgeSaveBeforeBuild(
  { dirtyBefore, state, output = '' }: Observed<SaveBeforeBuildRecord>,
  { path, text }: FileOnDisk,
): Verdict[] {
  // The count stays text, such as "1", and is undefined if the output has no such line.
  const savedCount = /--- saved (\d+) dirty file\(s\) before build ---/.exec(output)?.[1]
  return [
    check(
      dirtyBefore && savedCount !== undefined,
      `build start flushed ${savedCount} dirty buffer(s) via build:save-dirty before compiling (S2)`,
      `save-before-build flush (dirtyBefore=${dirtyBefore}, output=${JSON.stringify(output.slice(0, 300))})`,
    ),
    check(
      text === DIRTY_BUILD_TEXT,
      `dirty buffer landed on disk at ${path} before the compile (S2)`,
      `dirty buffer NOT on disk at ${path} (S2)`,
    ),
    judgeOutcome(state, output),
  ]
}

/** A build may fail or be unavailable, but its output must say so. */
function judgeOutcome(state: SaveBeforeBuildRecord['state'] | undefined, output: string) {
  // The capital B matters: `--- saved 1 dirty file(s) before build ---` is not matched.
  const lines: string[] = output.match(/--- Build .*?---/g) ?? []
  // Null never equals 0, so a success line without a known exit code is not believed.
  const exitCode = state?.lastResult?.exitCode ?? null
  const claimsSuccess = lines.some((line) => line.includes('succeeded'))
  const isTruthful = state?.available
    ? lines.length > 0 && (!claimsSuccess || exitCode === 0)
    : lines.some((line) => line.startsWith('--- Build unavailable:')) && !claimsSuccess
  // A missing `state` takes the branch for an unavailable compiler, whose message could then pass,
  // so `state` is required separately.
  return check(
    state && isTruthful,
    `build outcome stated explicitly ("${lines[0]}") — no silent green (S2)`,
    `build outcome line missing or contradicts exitCode=${exitCode} (lines=${JSON.stringify(lines)})`,
  )
}
