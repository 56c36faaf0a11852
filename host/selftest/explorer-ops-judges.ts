/*
 * Turns the record of the explorer probe into three verdicts: the file round trip, the refusal of
 * invalid names and the return to the AOT view.
 */
import type { Observed } from './probe-types'
import type { ExplorerOpsRecord } from './records/explorer-ops'
import { check, type Verdict } from './verdict'

/**
 * The first verdict needs all of these; the other three steps have verdicts of their own.
 */
const ROUND_TRIP_STEPS = [
  'workspaceMode',
  'mkdir',
  'treeHasFolder',
  'newFile',
  'treeHasFile',
  'rename',
  'treeHasRenamed',
  'delete',
  'treeDroppedFile',
] as const

/**
 * A probe that failed may deliver no steps. The empty default then makes each condition undefined,
 * which fails the check instead of throwing.
 */
export function judgeExplorerOps({ steps = {}, detail }: Observed<ExplorerOpsRecord>): Verdict[] {
  const { escapeRefused, reservedRefused, aotModeRestored } = steps
  return [
    check(
      ROUND_TRIP_STEPS.every((step) => steps[step]),
      'explorer-ops: mkdir -> new file -> rename -> delete, tree reflected each step',
      `explorer-ops round-trip (${JSON.stringify(steps)}${detail ? `, ${detail}` : ''})`,
    ),
    check(
      escapeRefused && reservedRefused,
      'explorer-ops: .. escape and reserved Windows name refused by main',
      `explorer-ops validation (escapeRefused=${escapeRefused}, reservedRefused=${reservedRefused})`,
    ),
    check(
      aotModeRestored,
      'explorer-ops: workspace clear hands the tree back to the AOT view',
      `explorer-ops hand-back (aotModeRestored=${aotModeRestored})`,
    ),
  ].map((verdict) => ({ ...verdict, separator: ' ' }))
}
