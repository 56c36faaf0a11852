/*
 * Turns the records of the git checks into verdicts without running git itself. The bridge record
 * gives three separate verdicts, while the round trip and the local fixture each fold a scenario
 * of several steps into one. Their failure texts therefore carry the steps that held or the
 * recorded values, to show where a scenario broke.
 */
import { isDeepStrictEqual } from 'node:util'
import type { GitFileChange, GitOpResult, GitStatusResult } from '../git/channels'
import type { RemoteCommit, RemoteState } from '../git-remote/channels'
import type { Observed } from './probe-types'
import type { GitRemoteRecord } from './records/source-control'
import { check, type Verdict } from './verdict'

/**
 * Reduced to the fields that the round trip compares; a commit is identified by its message alone.
 */
type SyncState = Pick<RemoteState, 'upstream' | 'ahead' | 'behind'> &
  Record<'incoming' | 'outgoing', Pick<RemoteCommit, 'message'>[]>
type Changes = Pick<GitStatusResult, 'staged' | 'unstaged' | 'error'>

/** The first clone's state after each step. */
export interface RoundTripRecord {
  /**
   * Expected to track `origin/main`, with `ahead` and `behind` both 0.
   */
  published: SyncState
  /** After the second clone has pushed, before the fetch. */
  unfetched: SyncState
  /**
   * Expected to be one behind, with `b1` as the only incoming commit.
   */
  fetched: SyncState
  pulled: SyncState
  pulledFileExists: boolean
  /**
   * Expected to be one ahead, with `a2` as the only outgoing commit.
   */
  committed: SyncState
  pushed: SyncState
}

export interface GitLocalRecord {
  staged: GitOpResult
  before: Changes
  commit: GitOpResult
  after: Changes
  discarded: GitOpResult
  aKept: boolean
  bReverted: boolean
  final: Changes
}

/**
 * A record with `missing` set has no other fields, so all three checks fail, not just the first.
 */
export function judgeGitRemoteBridge(record: Observed<GitRemoteRecord>): Verdict[] {
  const { panelPresent, branchSegPresent } = record
  return [
    check(
      !record.missing && record.shape,
      'git-remote IPC surface (state/prefs) live through the real bridge script',
      `git-remote IPC surface (${JSON.stringify(record)})`,
    ),
    check(
      record.prefsDefault && record.autoFetchRoundTrip,
      'git-remote auto-fetch pref persists (default OFF, round-trip true→false)',
      `git-remote auto-fetch pref (${JSON.stringify(record)})`,
    ),
    check(
      panelPresent && branchSegPresent,
      'git-remote sync section + status-bar branch segment rendered',
      `git-remote UI (panel=${panelPresent}, branchSeg=${branchSegPresent})`,
    ),
  ]
}

export function judgeRoundTrip(record: RoundTripRecord): Verdict {
  const { published, fetched, committed } = record
  // The keys double as the step names in the failure text. `unfetched` must still be level,
  // because the second clone's push may not show before a fetch.
  const steps = Object.entries({
    'publish+state': published.upstream === 'origin/main' && isLevel(published),
    'no-phantom-remote': isLevel(record.unfetched),
    'fetch+incoming': fetched.behind === 1 && isOnlyCommit(fetched.incoming, 'b1'),
    'pull-ff-only': isLevel(record.pulled) && record.pulledFileExists,
    outgoing: committed.ahead === 1 && isOnlyCommit(committed.outgoing, 'a2'),
    push: isLevel(record.pushed),
  })
  // The steps that held need not be the first ones: if just the pull fails, the text still lists
  // `outgoing` and `push`.
  const held = steps.filter(([, holds]) => holds).map(([name]) => name)
  return check(
    held.length === steps.length,
    'git-remote bare-repo round-trip (publish/fetch/pull/push, ahead/behind + incoming/outgoing correct)',
    `git-remote round-trip incomplete (${held.join(',')})`,
  )
}

/**
 * The expected path is `a.txt` staged and `b.txt` unstaged, then only `b.txt` unstaged after the
 * commit, then no changes after the discard.
 */
export function judgeGitLocal(record: GitLocalRecord): Verdict {
  const { staged, before, commit, after, discarded, bReverted } = record
  const lists = (changes: Changes) => ({ s: changes.staged, u: changes.unstaged })
  const shown = { staged, commit, discarded, before: lists(before), after: lists(after), bReverted }
  return check(
    staged.ok &&
      hasChanges(before, ['a.txt'], ['b.txt']) &&
      commit.ok &&
      hasChanges(after, [], ['b.txt']) &&
      discarded.ok &&
      record.aKept &&
      bReverted &&
      hasChanges(record.final, [], []),
    'git-local fixture — modify 2, stage 1, commit staged-only (exactly 1), discard reverts the other',
    `git-local fixture (${JSON.stringify(shown)})`,
  )
}

function isLevel({ ahead, behind }: SyncState) {
  return ahead === 0 && behind === 0
}

function isOnlyCommit(commits: { message: string }[], message: string) {
  return commits.length === 1 && commits[0]?.message === message
}

/** A status that could not be read has empty lists too, so its `error` counts. */
function hasChanges({ staged, unstaged, error }: Changes, stagedPaths: string[], unstagedPaths: string[]) {
  const paths = (changes: GitFileChange[]) => changes.map(({ path }) => path)
  // Deep equality also checks order and rejects extra paths, so a file listed as both staged and
  // unstaged fails.
  return !error && isDeepStrictEqual([paths(staged), paths(unstaged)], [stagedPaths, unstagedPaths])
}
