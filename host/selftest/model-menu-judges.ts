/*
 * Judges the Model menu in its two forms, the native one and its copy in the title bar, and the
 * events that its commands raise in the page. Both forms are compared with the same list of
 * labels, so they also have to match each other. The event counters accumulate across checks:
 * routing expects one of each event, and the title-bar click must come later and add a second
 * create event.
 */
import { isDeepStrictEqual } from 'node:util'
import type { MenuRow } from '../shell/desktop-shell'
import type { Observed } from './probe-types'
import type { EventCounts, ModelClickRecord, ModelTitleBarRecord } from './records/model-menu'
import { check, type Verdict } from './verdict'

/**
 * The order counts, and so does the ellipsis, which is a single character and not three dots.
 */
const MODEL_ROWS = [
  'Create Model…',
  'Update Model Parameters…',
  'View Model Dependencies…',
  'Manage Model References…',
  'Delete Model…',
  'Build Model…',
]

/** The window event that each menu channel must raise. */
export const MODEL_EVENTS = {
  'menu:model-create': 'xpp:model-create',
  'menu:model-update': 'xpp:model-update',
  'menu:model-references': 'xpp:model-references',
  'menu:model-deps': 'xpp:model-deps',
  'menu:model-delete': 'xpp:model-delete',
}

export function judgeNativeModelMenu(menus: readonly MenuRow[]): Verdict {
  // Separators go first, so that indexes and labels refer to real rows.
  const topRows = withoutSeparators(menus)
  const top = topRows.map(({ label }) => label)
  const model = top.indexOf('Model')
  // Without a Model menu the index is -1, the lookup gives undefined, and the rows end up empty
  // instead of throwing.
  const rows = withoutSeparators(topRows[model]?.submenu ?? []).map(({ label }) => label)
  // View needs its own presence test: its index would be -1 if missing, which is less than any
  // position of Model. A missing Run needs none, since no position is below -1. For View, Model,
  // Run the comparison is 0 < 1 < 2.
  return check(
    top.includes('View') &&
      top.indexOf('View') < model &&
      model < top.indexOf('Run') &&
      isDeepStrictEqual(rows, MODEL_ROWS),
    `model-menu native rows (Model between View/Run: ${rows.join(' | ')})`,
    `model-menu native (top=${JSON.stringify(top)}, rows=${JSON.stringify(rows)})`,
  )
}

export function judgeTitleBarModelMenu(record: Observed<ModelTitleBarRecord>): Verdict {
  return check(
    record.titlebarMenu && isDeepStrictEqual(record.labels, MODEL_ROWS),
    'model-menu title-bar mirror matches the native rows',
    `model-menu title-bar (${JSON.stringify(record)})`,
  )
}

export function judgeModelRouting(counts: EventCounts | null): Verdict {
  // Exactly one, so a command that is delivered twice fails like one that is lost. Null counters
  // fail too, as undefined is not 1.
  return check(
    Object.values(MODEL_EVENTS).every((name) => counts?.[name] === 1),
    'model-menu rows route to xpp:model-* window events (native bridge)',
    `model-menu routing (${JSON.stringify(counts)})`,
  )
}

/** The counts include the one event of the routing check. */
export function judgeModelClick(record: Observed<ModelClickRecord>, counts: EventCounts | null): Verdict {
  // One event from routing plus one from the click makes two. The clicked flag rules out that the
  // second event had another cause while the row was missing.
  return check(
    record.clicked && counts?.['xpp:model-create'] === 2,
    'model-menu title-bar click relays menu:model-create to xpp:model-create',
    `model-menu title-bar click (clicked=${JSON.stringify(record)}, counts=${JSON.stringify(counts)})`,
  )
}

const withoutSeparators = (rows: readonly MenuRow[]) => rows.filter((row) => row.separator !== true)
