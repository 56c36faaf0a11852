/*
 * Tries the shapes of an unknown value in a fixed order: string, number, then a record's fields,
 * with shortened JSON as the last resort.
 */
import { truncate } from '@tarn-forge/common/truncate'
import { isRecord } from '@tarn-forge/common/type-guards'

const PROGRESS_TEXT_MAX = 120

/** Returns a short text for an operation's progress, whose shape each kind of operation chooses. */
export function progressText(progress: unknown): string | null {
  if (isText(progress)) return progress
  // A bare number from 0 to 1 is a fraction: 0.5 gives 50%, 1 gives 100%, but 42 stays 42.
  if (isNumber(progress))
    return progress >= 0 && progress <= 1 ? `${Math.round(progress * 100)}%` : String(progress)
  if (!isRecord(progress)) return null

  const { label, stage, tier } = progress
  const percent = progress.percent ?? progress.progress
  if (isText(label)) return label
  // This field is already in percent, so 37.6 gives 38%.
  if (isNumber(percent)) return `${Math.round(percent)}%`
  if (isText(stage)) return stage
  if (isNumber(tier)) return `tier ${tier}`
  return truncate(JSON.stringify(progress), PROGRESS_TEXT_MAX)
}

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''
const isNumber = (value: unknown): value is number => Number.isFinite(value)
