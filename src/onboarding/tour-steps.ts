/**
 * Defines the stops of the guided tour as plain data: what to highlight, what to say, and where
 * the card goes. A step whose selector matches nothing visible is passed over.
 */
export interface TourStep {
  /** The selector of the element to highlight. */
  target: string
  caption: string
  /** The side of the target on which the card is placed. */
  placement: 'top' | 'bottom' | 'right'
}

/**
 * Shown in this order and numbered by position, skipped steps included. The third selector matches
 * only while a tab is open.
 */
export const tourSteps: readonly TourStep[] = [
  {
    target: '#activity-bar',
    caption: 'The activity bar switches views — Explorer, Search, Source Control, AI Chat.',
    placement: 'right',
  },
  {
    target: '#aot-search',
    caption: 'Filter the AOT with name: type: model: property: code: queries.',
    placement: 'bottom',
  },
  {
    target: '#editor-tabs:has([role="tab"])',
    caption: 'Open elements live in tabs; breadcrumbs under the strip track model › type › method.',
    placement: 'bottom',
  },
  {
    target: '.panel-tabs',
    caption: 'The bottom panel hosts Output, Problems, Terminal and AI Chat — Ctrl+J toggles it.',
    placement: 'top',
  },
  {
    target: '#statusbar',
    caption: 'The status bar tracks indexing, builds, problems and the git branch at a glance.',
    placement: 'top',
  },
]
