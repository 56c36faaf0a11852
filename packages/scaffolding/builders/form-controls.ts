// The controls of a new form: the scaffold of each pattern, and their XML.
import { createExtension, createRawRecord } from '@tarn-forge/xml-metadata/designer/form/control-types'
import type { XmlNode } from '@tarn-forge/xml-metadata/object-tree'
import type { CoercedFormParams, FormButtonSet } from './form-params'

export interface ControlScaffold {
  /** A control type such as "Grid", or "QuickFilter". */
  type: string
  name: string
  properties: XmlNode
  children: ControlScaffold[]
}

/** Controls to add to a pattern's scaffold. Each list applies only to the patterns that have a place for it. */
export interface FormContent {
  columns?: ControlScaffold[]
  dialogFields?: ControlScaffold[]
  detailPages?: ControlScaffold[]
}

const MAIN_GRID = 'Grid'
const FILL = 'SizeToAvailable'
const COMMIT_COMMANDS: Record<FormButtonSet, [accept: string, reject: string]> = {
  okCancel: ['OK', 'Cancel'],
  yesNo: ['Yes', 'No'],
}

/** Returns the top-level controls of the form's pattern. */
export function patternScaffold(
  { pattern, options, dataSources, caption }: CoercedFormParams,
  { columns = [], dialogFields = [], detailPages = [] }: FormContent,
): ControlScaffold[] {
  const grid = (properties?: XmlNode) =>
    control('Grid', MAIN_GRID, { Style: 'Tabular', DataSource: dataSources[0]?.name, ...properties }, columns)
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
    case 'simpleList':
      return [actionPane(), quickFilterGroup(MAIN_GRID), grid()]
    case 'detailsMaster':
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
        detailsTab(options.detailsTabName, detailPages),
      ]
    case 'lookupForm':
      return [grid()]
    case 'workspace':
      return [
        control('Tab', 'WorkspaceSections', {}, [
          control('TabPage', 'OverviewSection', { Caption: caption ?? 'Overview' }),
        ]),
      ]
    case 'none':
      return optionalGrid
  }
}

/** Returns a page of the details tab. It is empty without a data source. */
export function detailSectionPage(name: string, dataSource: string | undefined): ControlScaffold {
  const gridName = `${name}Grid`
  const actionName = `${name}MainGridDefaultAction`
  const content = [
    quickFilterGroup(gridName, `${name}FilterGroup`, `${name}QuickFilter`),
    control('Grid', gridName, { Style: 'Tabular', DataSource: dataSource, DefaultAction: actionName }),
    control('CommandButton', actionName, { Visible: 'No', Command: 'DetailsView' }),
  ]
  const properties = { Style: 'DetailsFormGrid', PanelStyle: 'Grid', WidthMode: FILL }
  return control('TabPage', name, properties, dataSource ? content : [])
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

function quickFilterGroup(
  target: string,
  name = 'CustomFilterGroup',
  filterName = 'QuickFilterControl',
): ControlScaffold {
  const properties = {
    Pattern: 'CustomAndQuickFilters',
    PatternVersion: '1.1',
    ArrangeMethod: 'HorizontalLeft',
    FrameType: 'None',
    Style: 'CustomFilter',
    WidthMode: FILL,
    ViewEditMode: 'Edit',
  }
  return control('Group', name, properties, [quickFilter(filterName, target)])
}

function quickFilter(name: string, target: string, properties?: XmlNode): ControlScaffold {
  const settings = { targetControlName: target, defaultColumnName: undefined }
  return control('QuickFilter', name, {
    ...properties,
    FormControlExtension: createExtension('QuickFilterControl', settings),
  })
}

function navigationList(grid: ControlScaffold): ControlScaffold {
  const properties = { Style: 'SidePanel', HeightMode: FILL, FrameType: 'None', Visible: 'No' }
  const filter = quickFilter('NavigationListQuickFilterControl', grid.name, { WidthMode: FILL })
  return control('Group', 'NavigationList', properties, [filter, grid])
}

function dialogContent(children: ControlScaffold[]): ControlScaffold {
  return control(
    'Group',
    'DialogContent',
    { Style: 'DialogContent', WidthMode: FILL, HeightMode: FILL },
    children,
  )
}

function commitButtons(buttonSet: FormButtonSet): ControlScaffold {
  const [accept, reject] = COMMIT_COMMANDS[buttonSet]
  const properties = { ArrangeMethod: 'HorizontalRight', Style: 'DialogCommitContainer', WidthMode: FILL }
  return control('ButtonGroup', 'Buttons', properties, [
    control('CommandButton', `${accept}Button`, { Command: accept, Text: accept }),
    control('CommandButton', `${reject}Button`, { Command: reject, Text: reject, SaveRecord: 'No' }),
  ])
}

function detailsTab(name: string, sectionPages: ControlScaffold[]): ControlScaffold {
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
  const generalPage = control('TabPage', `${name}General`, {
    Caption: 'General',
    Pattern: 'Custom',
    WidthMode: FILL,
    HeightMode: 'Auto',
  })
  const detailsPage = control(
    'TabPage',
    `${name}Page`,
    { Style: 'DetailsFormDetails', PanelStyle: 'Details', WidthMode: FILL },
    [titleGroup, control('Tab', `${name}Header`, { Style: 'FastTabs' }, [generalPage])],
  )
  return control('Tab', name, { ShowTabs: 'No' }, [detailsPage, ...sectionPages])
}
