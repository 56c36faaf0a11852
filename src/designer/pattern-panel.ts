/*
 * Shows which pattern a form has, how many errors, warnings and infos it reports, and the entries
 * themselves. `show` switches between the hint for a missing pattern and the head button, then
 * passes the entries to an issue list, whose rows select nodes through the same `select` as the
 * head.
 */
import { FORM_DESIGN_NODE_ID } from '@tarn-forge/xml-metadata/designer/form/form-nodes'
import type { DesignerPatternState } from '../../host/designer/channels'
import { h } from '../dom/h'
import type { WireframeAnchors } from '../widgets/wireframe'
import { createIssueList, SEVERITY_ICONS } from './issue-list'

/**
 * The session view leaves out of its own list the issues found among this many first entries. Both
 * places must use the same limit, or an issue could appear twice or not at all.
 */
export const MAX_PATTERN_ENTRIES = 20

/** Names the form's pattern and lists where the form departs from it. */
export function createPatternPanel({ nodeIdOf, select }: WireframeAnchors) {
  const noPattern = h(
    'p',
    { className: 'empty-message' },
    'No form pattern assigned — set the Pattern property on the form design.',
  )
  const head = h('button', {
    type: 'button',
    className: 'row',
    title: 'Click to edit the Pattern property on the form design',
    onclick: () => select(FORM_DESIGN_NODE_ID),
  })
  const list = createIssueList('Pattern diagnostics', select)
  const element = h('div', { className: 'designer-pattern' }, noPattern, head, list.element)

  function show({ patternId, displayName, summary, entries }: DesignerPatternState) {
    noPattern.hidden = Boolean(patternId)
    head.hidden = !patternId
    const counts = [
      { count: summary.errors, ...SEVERITY_ICONS.error },
      { count: summary.warnings, ...SEVERITY_ICONS.warning },
      { count: summary.infos, ...SEVERITY_ICONS.info },
    ]
    // For id `SimpleList`, name `Simple List`, two errors and no warnings, this reads `Pattern:
    // Simple List (SimpleList)` followed by `× 2`.
    head.replaceChildren(
      `Pattern: ${displayName ? `${displayName} (${patternId})` : (patternId ?? '')}`,
      ...counts
        .filter(({ count }) => count > 0)
        .map(({ count, glyph, className }) => h('span', { className }, `${glyph} ${count}`)),
    )
    list.show(
      entries.slice(0, MAX_PATTERN_ENTRIES).map(({ severity, message, nodeName, nodePath }) => ({
        severity,
        // What concerns the form as a whole has a path without a slash.
        message: nodePath.includes('/') ? `${nodeName}: ${message}` : message,
        nodeId: nodeIdOf(nodeName),
      })),
    )
  }

  return { element, show }
}
