/** What a form's design says about its pattern. The platform's pattern check expects all of it to match. */
export interface PatternIdentity {
  /** The value of the design's `Pattern`. */
  id: string
  version?: string
  /** The design's `Style`. The pattern "Custom" leaves it open. */
  style?: string
}

export const CUSTOM_PATTERN = 'Custom'

/** The form patterns of the platform, each of which has exactly one version and one style. */
const IDENTITIES = new Map(
  (
    [
      [CUSTOM_PATTERN],
      ['DetailsMaster', '1.4', 'DetailsFormMaster'],
      ['DetailsMasterTabs', '1.4', 'DetailsFormMaster'],
      ['DetailsTransaction', '1.4', 'DetailsFormTransaction'],
      ['Dialog', '1.2', 'Dialog'],
      ['DialogDoubleTabs', '1.3', 'Dialog'],
      ['DialogFastTabs', '1.0', 'Dialog'],
      ['DialogReadOnly', '1.2', 'Dialog'],
      ['DialogTabs', '1.3', 'Dialog'],
      ['DropDialog', '1.2', 'DropDialog'],
      ['FormPartFactboxCard', 'UX7 1.0', 'FormPart'],
      ['FormPartFactboxGrid', '1.1', 'FormPart'],
      ['FormPartSectionList', '1.2', 'FormPart'],
      ['ListPage', 'UX7 1.0', 'ListPage'],
      ['LookupGridOnly', '1.1', 'Lookup'],
      ['LookupPreview', '1.0', 'Lookup'],
      ['LookupTab', '1.0', 'Lookup'],
      ['SimpleDetails-FastTabsContainer', '1.4'],
      ['SimpleDetails-StandardTabsContainer', '1.5'],
      ['SimpleDetails-ToolbarFields', '1.3'],
      ['SimpleList', '1.1', 'SimpleList'],
      ['SimpleListDetails', '1.3', 'SimpleListDetails'],
      ['SimpleListDetails-Grid', '1.4', 'SimpleListDetails'],
      ['SimpleListDetails-Tree', '1.3', 'SimpleListDetails'],
      ['TabbedWorkspace', '1.0', 'Workspace'],
      ['TableOfContents', '1.1', 'TableOfContents'],
      ['Task', '1.2'],
      ['TaskParentChild', '1.2'],
      ['Wizard', '1.2', 'Wizard'],
      ['WorkspaceOperational', '1.1', 'Workspace'],
    ] as const
  ).map(([id, version, style]): [string, PatternIdentity] => [id.toLowerCase(), { id, version, style }]),
)

/** Finds a pattern of the platform without regard to case. */
export function patternIdentity(id: string): PatternIdentity | undefined {
  return IDENTITIES.get(id.trim().toLowerCase())
}
