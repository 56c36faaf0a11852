/*
 * Builds a catalogue of form patterns, each with rules for a form's controls and design and a list
 * of properties to hide. The entries are made once, when the module loads: small helpers turn a
 * code, severity, message and query into plain rule objects, and `pattern` adds the version and
 * style that pattern-identities has for the id. The rules are data and check nothing here;
 * `getFormPattern` looks an entry up by id. Callers get the shared entry and not a copy, so a
 * change to it would show up for each later lookup.
 */
import type { DesignerIssue } from '../issues'
import { type PatternIdentity, patternIdentity } from './pattern-identities'

export interface FormPattern extends Required<PatternIdentity> {
  displayName: string
  rules: PatternRule[]
  hiddenProperties: HiddenProperties[]
}

/**
 * `kind` tells which of the other fields a rule has. A "descendant-count" rule without `max` sets
 * no upper bound, as in the rules from `atLeastOne`.
 */
export type PatternRule = { code: string; severity: DesignerIssue['severity']; message: string } & (
  | { kind: 'descendant-count'; query?: ControlQuery; min?: number; max?: number }
  | { kind: 'disallowed'; query?: ControlQuery }
  | { kind: 'property-equals'; property: string; value: string }
)

/** Matches the controls that have one of the type names and all of the property values. */
export interface ControlQuery {
  typeName?: string | string[]
  propertyEquals?: Record<string, string>
}

interface HiddenProperties {
  /** "design" for the form design, otherwise a widget's type key. */
  controlType: string
  /**
   * Property keys as the designer spells them, such as "ViewEditMode", which apply to the one
   * `controlType` of this entry.
   */
  hiddenKeys: string[]
  reason: string
}

const ACTION_PANE = { typeName: 'AxFormActionPaneControl' }
const GRID = { typeName: 'AxFormGridControl' }
/**
 * The form preview matches controls against this query and the next one too, so a change here
 * alters both the rules and how the preview draws a group.
 */
export const COMMIT_CONTAINER = styled('AxFormButtonGroupControl', 'DialogCommitContainer')
export const DIALOG_CONTENT = styled('AxFormGroupControl', 'DialogContent')

/**
 * The constants above must stay ahead of this list, because it reads them while the module loads.
 * The helpers can stand below it because function declarations are hoisted; as `const` arrow
 * functions they would throw here.
 */
export const FORM_PATTERNS: FormPattern[] = [
  pattern(
    'Dialog',
    'Dialog',
    [
      atLeastOne(
        'dialog/commit-container',
        'error',
        'Dialog requires a commit button container (a ButtonGroup with Style=DialogCommitContainer).',
        COMMIT_CONTAINER,
      ),
      atLeastOne(
        'dialog/commit-button',
        'error',
        'Dialog requires at least one command button (OK/Cancel/Yes/No).',
        {
          typeName: 'AxFormCommandButtonControl',
        },
      ),
      styleEquals('dialog/style', 'warning', 'Dialog forms should set Design Style to "Dialog".', 'Dialog'),
      atLeastOne(
        'dialog/content-group',
        'warning',
        'Dialog should wrap its content in a Group with Style=DialogContent.',
        DIALOG_CONTENT,
      ),
    ],
    hidesViewEditMode('design', 'dialogs are modal; the pattern controls the view/edit mode'),
  ),
  pattern('SimpleList', 'Simple List', [
    exactlyOne('simple-list/grid', 'error', 'Simple List requires exactly one Grid as its content.', GRID),
    atLeastOne(
      'simple-list/custom-filter-group',
      'error',
      'Simple List requires a Custom Filter Group (a Group with Style=CustomFilter) for the quick filter.',
      styled('AxFormGroupControl', 'CustomFilter'),
    ),
    atLeastOne(
      'simple-list/action-pane',
      'warning',
      'Simple List should have an ActionPane for record actions.',
      ACTION_PANE,
    ),
  ]),
  pattern('DetailsMaster', 'Details Master', [
    atLeastOne('details-master/grid', 'error', 'Details Master requires a Grid for the master list.', GRID),
    atLeastOne(
      'details-master/action-pane',
      'warning',
      'Details Master should have an ActionPane.',
      ACTION_PANE,
    ),
    atLeastOne(
      'details-master/details-container',
      'warning',
      'Details Master should have a details section (Tab or Group) below the master list.',
      { typeName: ['AxFormTabControl', 'AxFormGroupControl'] },
    ),
  ]),
  pattern(
    'ListPage',
    'List Page',
    [
      atLeastOne('list-page/action-pane', 'error', 'List Page requires an ActionPane.', ACTION_PANE),
      exactlyOne('list-page/grid', 'error', 'List Page requires exactly one content Grid.', GRID),
      atLeastOne(
        'list-page/quick-filter',
        'warning',
        'List Page should have a QuickFilter for find-as-you-type.',
        {
          typeName: 'AxFormQuickFilterControl',
        },
      ),
    ],
    hidesViewEditMode('Grid', 'list pages are view-oriented; the pattern controls the grid edit mode'),
  ),
  pattern('LookupGridOnly', 'Lookup Form', [
    atLeastOne(
      'lookup-form/grid',
      'error',
      'Lookup forms require a Grid presenting the selectable records.',
      GRID,
    ),
    disallowed(
      'lookup-form/no-action-pane',
      'warning',
      'Lookup forms must not have an ActionPane.',
      ACTION_PANE,
    ),
    styleEquals(
      'lookup-form/style',
      'info',
      'Lookup forms should set Design Style to "Lookup".',
      'LookupGridOnly',
    ),
  ]),
  pattern(
    'WorkspaceOperational',
    'Workspace',
    [
      atLeastOne(
        'workspace/panorama-sections',
        'warning',
        'Workspace should organize content into panorama sections (a Tab control).',
        { typeName: 'AxFormTabControl' },
      ),
      disallowed(
        'workspace/no-commit-container',
        'info',
        'Workspaces are not dialogs; a dialog commit container is out of place.',
        COMMIT_CONTAINER,
      ),
      styleEquals(
        'workspace/style',
        'info',
        'Workspaces should set Design Style to "Workspace".',
        'WorkspaceOperational',
      ),
    ],
    hidesViewEditMode(
      'design',
      'workspaces are operational surfaces; the pattern controls the view/edit mode',
    ),
  ),
]

/** The id is case-sensitive. */
export function getFormPattern(id: string | undefined): FormPattern | undefined {
  // An undefined id matches no entry, as every entry has a string id, so callers can pass a
  // missing pattern straight in.
  return FORM_PATTERNS.find((pattern) => pattern.id === id)
}

type Severity = PatternRule['severity']

/**
 * Adds the entry that hides the design's Style ahead of the pattern's own hidden properties, so no
 * pattern has to list it. Dialog thus ends up with two entries for "design": one for Style and one
 * for ViewEditMode.
 */
function pattern(
  id: string,
  displayName: string,
  rules: PatternRule[],
  ...hidden: HiddenProperties[]
): FormPattern {
  // An id that pattern-identities doesn't know gives empty strings, which keeps both fields
  // present as `Required` demands.
  const { version = '', style = '' } = patternIdentity(id) ?? {}
  const reason = `fixed to "${style}" by the assigned form pattern`
  return {
    id,
    displayName,
    version,
    style,
    rules,
    hiddenProperties: [{ controlType: 'design', hiddenKeys: ['Style'], reason }, ...hidden],
  }
}

function hidesViewEditMode(controlType: string, reason: string): HiddenProperties {
  return { controlType, hiddenKeys: ['ViewEditMode'], reason }
}

/**
 * The second parameter has a capital letter because the shorthand `{ Style }` makes its name the
 * property key.
 */
function styled(typeName: string, Style: string): ControlQuery {
  return { typeName, propertyEquals: { Style } }
}

function atLeastOne(code: string, severity: Severity, message: string, query: ControlQuery): PatternRule {
  return { kind: 'descendant-count', code: `pattern/${code}`, severity, message, query, min: 1 }
}

/**
 * Both bounds are 1, so a form with no match and a form with two break the same rule and get the
 * same code and message.
 */
function exactlyOne(code: string, severity: Severity, message: string, query: ControlQuery): PatternRule {
  return { kind: 'descendant-count', code: `pattern/${code}`, severity, message, query, min: 1, max: 1 }
}

function disallowed(code: string, severity: Severity, message: string, query: ControlQuery): PatternRule {
  return { kind: 'disallowed', code: `pattern/${code}`, severity, message, query }
}

/**
 * Takes the id of a pattern and not a style. The expected value comes from the same lookup that
 * `pattern` uses, so the rule and the reason for hiding Style agree. For the lookup form the id
 * "LookupGridOnly" is passed, whatever style the message mentions.
 */
function styleEquals(code: string, severity: Severity, message: string, patternId: string): PatternRule {
  const value = patternIdentity(patternId)?.style ?? ''
  return { kind: 'property-equals', code: `pattern/${code}`, severity, message, property: 'Style', value }
}
