import { fieldsOf, isRecord } from '@tarn-forge/common/type-guards'
import type { SettingsEnvelope } from '../settings/envelope'
import type { SetupSnapshot, SetupStepRecord, TourStatus } from './channels'

/** The value of the `setup` setting. */
interface SetupState {
  version: typeof SETUP_STATE_VERSION
  steps: SetupSnapshot['steps']
  tour?: { status: TourStatus; updatedAt: string }
}

const SETUP_STATE_VERSION = 1
const VALID_STATUSES = ['pending', 'done', 'skipped', 'failed'] as const
/** In the order of evaluation. */
export const SETUP_STEP_IDS = ['compiler-toolchain', 'ude-assets', 'deploy-prerequisites'] as const

/** Returns the valid parts of the stored state. The tour record is kept even if the steps are malformed. */
export function readSetupState({ setup }: SettingsEnvelope): SetupState {
  const stored = fieldsOf(setup)
  const state: SetupState = { version: SETUP_STATE_VERSION, steps: {} }
  for (const id of SETUP_STEP_IDS) {
    const step = readStep(fieldsOf(stored.steps)[id])
    if (step) state.steps[id] = step
  }
  const { status, updatedAt } = fieldsOf(stored.tour)
  if (status === 'pending' || status === 'done') state.tour = { status, updatedAt: timeOf(updatedAt) }
  return state
}

export function hasSteps({ steps }: SetupState): boolean {
  return Object.keys(steps).length > 0
}

/** An installation with steps but no tour record predates the tour, and isn't shown it. */
export function readTourStatus(settings: SettingsEnvelope): TourStatus {
  const state = readSetupState(settings)
  return state.tour?.status ?? (hasSteps(state) ? 'done' : 'pending')
}

/** Mutates `settings`; call it inside `settings.update`. */
export function markTourDone(settings: SettingsEnvelope): void {
  const tour = { status: 'done', updatedAt: new Date().toISOString() } as const
  settings.setup = { ...readSetupState(settings), tour } satisfies SetupState
}

function readStep(value: unknown): SetupStepRecord | undefined {
  if (!isRecord(value)) return undefined
  const status = VALID_STATUSES.find((valid) => valid === value.status)
  return (
    status && {
      status,
      ...(typeof value.note === 'string' && { note: value.note }),
      ...(value.needsElevation === true && { needsElevation: true }),
      updatedAt: timeOf(value.updatedAt),
    }
  )
}

const timeOf = (value: unknown) => (typeof value === 'string' ? value : '')
