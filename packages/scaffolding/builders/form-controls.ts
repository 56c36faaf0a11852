// The controls of a new form: the scaffold of each pattern, and their XML.
import { createExtension, createRawRecord } from '@tarn-forge/xml-metadata/designer/form/control-types'
import type { XmlNode } from '@tarn-forge/xml-metadata/object-tree'
import type { CoercedFormParams, FormButtonSet } from './form-params'

/**
 * A plain tree that the functions below put together and emitControlNode turns into XML nodes at
 * the end. Until then, controls can be copied or renamed freely, as gridPage does with its
 * columns.
 */
export interface ControlScaffold {
  /** A control type such as "Grid", or "QuickFilter". */
  type: string
  name: string
  properties: XmlNode
  children: ControlScaffold[]
}

/** Controls to add to a pattern's scaffold. Each list applies only to the patterns that have a place for it. */
export interface FormContent {
  /**
   * Go into the pattern's main grid. A details form uses them twice, in the navigation list and in
   * the grid page.
   */
  columns?: ControlScaffold[]
  dialogFields?: ControlScaffold[]
  /** Fast tabs of a details form, after the general one. */
  detailPages?: ControlScaffold[]
}

const MAIN_GRID = 'Grid'
const FILL = 'SizeToAvailable'
/** The patterns of containers. The platform's check fails a form whose content has none. */
const FIELDS = { Pattern: 'FieldsFieldGroups', PatternVersion: '1.1' }
const LIST = { Pattern: 'ToolbarList', PatternVersion: '1.2' }
const ANYTHING = { Pattern: 'Custom' }
const FIELDS_PAGE = { ...FIELDS, ColumnsMode: 'Fill' }
/** The texts of a dialog's buttons. Their commands are always OK and Cancel. */
const COMMIT_TEXTS: Record<FormButtonSet, [accept: string, reject: string]> = {
  okCancel: ['OK', 'Cancel'],
  yesNo: ['Yes', 'No'],
}

/** Returns the top-level controls of the form's pattern. */
export function patternScaffold(
  { pattern, options, dataSources, caption }: CoercedFormParams,
  { columns = [], dialogFields = [], detailPages = [] }: FormContent,
): ControlScaffold[] {
  // The given properties come last so that they can replace the defaults; the navigation list
  // changes Style from Tabular to List this way. Without data sources, DataSource is undefined.
  const grid = (properties?: XmlNode) =>
    control('Grid', MAIN_GRID, { Style: 'Tabular', DataSource: dataSources[0]?.name, ...properties }, columns)
  // Only the dialog and "none" read the grid option; the other patterns with a grid always have
  // it.
  const optionalGrid = options.grid ? [grid()] : []

  switch (pattern) {
    case 'dialog':
      return [dialogContent([...optionalGrid, ...dialogFields]), commitButtons(options.buttonSet)]
    case 'listPage':
      return [
        actionPane(),
        ...(options.quickFilter ? [quickFilterGroup(MAIN_GRID)] : []),
        grid({ AllowEdit: 'No' }),
      ]
    // The quickFilter option has no effect here, since the filter group is a fixed part of this
    // pattern.
    case 'simpleList':
      return [actionPane(), quickFilterGroup(MAIN_GRID), grid()]
    case 'detailsMaster':
      // The two grids need different names: the one in the navigation list is Grid, the one on the
      // grid page MainGrid. Every name inside the tab except the fixed ones starts with
      // detailsTabName.
      return [
        actionPane(),
        navigationList(
          grid({
            Style: 'List',
            WidthMode: 'SizeToContent',
            AllowEdit: 'No',
            ShowRowLabels: 'No',
            MultiSelect: 'No',
          }),
        ),
        control('Tab', options.detailsTabName, { ShowTabs: 'No' }, [
          detailsPage(options.detailsTabName, detailPages),
          gridPage(`${options.detailsTabName}GridPage`, dataSources[0]?.name, columns),
        ]),
      ]
    case 'lookupForm':
      return [grid()]
    case 'workspace':
      return [actionPane(), workspaceSections(caption ?? 'Overview')]
    case 'none':
      // Gives an empty design unless the grid option is set.
      return optionalGrid
  }
}

/** Returns a fast tab of a details form. It shows the records of its data source, or fields if it has none. */
export function detailSectionPage(name: string, dataSource: string | undefined): ControlScaffold {
  if (!dataSource) return control('TabPage', name, { Caption: name, ...FIELDS_PAGE })
  // The grid starts without columns. Its name is derived from the section, so S gets SGrid, and a
  // section or field of that name elsewhere would be refused as a repeat.
  const grid = control('Grid', `${name}Grid`, { Style: 'Tabular', DataSource: dataSource })
  return control('TabPage', name, { Caption: name, ...LIST }, [grid])
}

export function control(
  type: string,
  name: string,
  properties: XmlNode,
  children: ControlScaffold[] = [],
): ControlScaffold {
  return { type, name, properties, children }
}

/** Returns the `AxFormControl` element. The XML writer puts its children in order. */
export function emitControlNode({ type, name, properties, children }: ControlScaffold): XmlNode {
  // The defaults of the control type come first, then the name, then the properties, so each can
  // replace what precedes it. Controls is added only for a control with children; otherwise the
  // record stays as its type defines it.
  return {
    ...createRawRecord(type).raw,
    Name: name,
    ...properties,
    ...(children.length > 0 && { Controls: { AxFormControl: children.map(emitControlNode) } }),
  }
}

function actionPane(): ControlScaffold {
  return control('ActionPane', 'ActionPane', { AlignChild: 'No', AlignChildren: 'No' })
}

/**
 * The target must be the name of a grid on the same form, here Grid or MainGrid, since the filter
 * refers to it by name alone.
 */
function quickFilterGroup(target: string): ControlScaffold {
  const properties = {
    Pattern: 'CustomAndQuickFilters',
    PatternVersion: '1.1',
    ArrangeMethod: 'HorizontalLeft',
    FrameType: 'None',
    Style: 'CustomFilter',
    WidthMode: FILL,
    ViewEditMode: 'Edit',
  }
  return control('Group', 'CustomFilterGroup', properties, [quickFilter('QuickFilterControl', target)])
}

function quickFilter(name: string, target: string, properties?: XmlNode): ControlScaffold {
  const settings = { targetControlName: target, defaultColumnName: undefined }
  // The extension is set after the properties, so a caller can't replace it by accident.
  return control('QuickFilter', name, {
    ...properties,
    FormControlExtension: createExtension('QuickFilterControl', settings),
  })
}

function navigationList(grid: ControlScaffold): ControlScaffold {
  const properties = { Style: 'SidePanel', HeightMode: FILL, FrameType: 'None', Visible: 'No' }
  // The filter takes its target from the grid it is placed above, so the two can't drift apart if
  // the grid is renamed.
  const filter = quickFilter('NavigationListQuickFilterControl', grid.name, { WidthMode: FILL })
  return control('Group', 'NavigationList', properties, [filter, grid])
}

function dialogContent(children: ControlScaffold[]): ControlScaffold {
  // Asks twice whether some child is, or is not, a grid. A grid alone gives the list pattern,
  // fields alone the field pattern, and both together the custom one. An empty dialog has neither
  // and therefore gets the field pattern.
  const [hasGrid, hasFields] = [true, false].map((isGrid) =>
    children.some(({ type }) => (type === 'Grid') === isGrid),
  )
  const pattern = hasGrid ? (hasFields ? ANYTHING : LIST) : FIELDS
  return control(
    'Group',
    'DialogContent',
    { ...pattern, Style: 'DialogContent', WidthMode: FILL, HeightMode: FILL },
    children,
  )
}

function commitButtons(buttonSet: FormButtonSet): ControlScaffold {
  const [accept, reject] = COMMIT_TEXTS[buttonSet]
  const properties = { ArrangeMethod: 'HorizontalRight', Style: 'DialogCommitContainer', WidthMode: FILL }
  // Only the names and texts follow the button set. For yesNo the buttons are YesButton and
  // NoButton, yet their commands remain OK and Cancel.
  return control('ButtonGroup', 'Buttons', properties, [
    control('CommandButton', `${accept}Button`, { Command: 'OK', Text: accept }),
    control('CommandButton', `${reject}Button`, { Command: 'Cancel', Text: reject, SaveRecord: 'No' }),
  ])
}

/**
 * The title group stands above the fast tabs and has fixed names. The general page always comes
 * first, so the sections of the caller follow it; with none, it is the only fast tab.
 */
function detailsPage(tabName: string, sectionPages: ControlScaffold[]): ControlScaffold {
  const title = control('String', 'HeaderTitle', {
    Style: 'TitleField',
    WidthMode: FILL,
    ViewEditMode: 'View',
    ShowLabel: 'No',
    Skip: 'Yes',
  })
  const titleGroup = control(
    'Group',
    'TitleGroup',
    { Style: 'DetailTitleContainer', WidthMode: FILL, ArrangeMethod: 'HorizontalLeft', FrameType: 'None' },
    [title],
  )
  const generalPage = control('TabPage', `${tabName}General`, { Caption: 'General', ...FIELDS_PAGE })
  return control('TabPage', `${tabName}Page`, { Style: 'DetailsFormDetails', PanelStyle: 'Details' }, [
    titleGroup,
    control('Tab', `${tabName}Header`, { Style: 'FastTabs' }, [generalPage, ...sectionPages]),
  ])
}

/** Returns the page that shows the master records as a grid. A double click opens the record's details. */
function gridPage(name: string, dataSource: string | undefined, columns: ControlScaffold[]): ControlScaffold {
  // The grid names the button as its default action, so both uses must share one string. The
  // button itself is hidden and exists just to carry the DetailsView command.
  const [grid, action] = ['MainGrid', 'MainGridDefaultAction']
  // Copies each column under a new name, so Due becomes MainGrid_Due. The originals must stay
  // unchanged because the navigation list holds the same objects, and equal names would fail the
  // form's check for repeats.
  const gridColumns = columns.map((column) => ({ ...column, name: `${grid}_${column.name}` }))
  return control('TabPage', name, { Style: 'DetailsFormGrid', PanelStyle: 'Grid' }, [
    quickFilterGroup(grid),
    control('Grid', grid, { Style: 'Tabular', DataSource: dataSource, DefaultAction: action }, gridColumns),
    control('CommandButton', action, { Visible: 'No', Command: 'DetailsView' }),
  ])
}

function workspaceSections(caption: string): ControlScaffold {
  // The properties come last, so a section can replace the shared settings. Left-out children
  // reach control as undefined and become an empty list.
  const section = (name: string, pattern: string, properties: XmlNode, children?: ControlScaffold[]) =>
    control(
      'TabPage',
      name,
      { Pattern: pattern, PatternVersion: '1.1', FastTabExpanded: 'Yes', ...properties },
      children,
    )
  // Holds a single empty page as a starting point for lists. The height of 500 goes together with
  // the Manual height mode.
  const lists = control(
    'Tab',
    'ListTabs',
    { Style: 'VerticalTabs', ArrangeMethod: 'Vertical', Height: '500', HeightMode: 'Manual' },
    [control('TabPage', 'ListPage', {})],
  )
  // The form's caption, or "Overview" without one, appears on the first section only.
  return control('Tab', 'WorkspaceSections', { Style: 'FastTabs', ExtendedStyle: 'tab_simpleFastTab' }, [
    section('OverviewSection', 'SectionTiles', {
      Caption: caption,
      ExtendedStyle: 'workspace_tileLayout',
      ArrangeMethod: 'HorizontalLeft',
    }),
    section('ListSection', 'SectionTabbedList', {}, [lists]),
    section('LinkSection', 'SectionRelatedLinks', { ColumnsMode: 'Fill' }),
  ])
}
