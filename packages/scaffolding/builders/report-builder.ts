/*
 * Generates all the files of a new report from its parameters. They are first read into one suite
 * object, from which the tables, classes, report XML and menu items are then built. These parts
 * refer to each other by name: the data sets query the provider class, the menu items open the
 * controller, and the data sets' parameters map to those declared on the report. Names therefore
 * have to be taken from the suite, or the parts no longer find each other.
 */
import { XMLNS_I, type XmlNode } from '@tarn-forge/xml-metadata/object-tree'
import { serializeDocument } from '@tarn-forge/xml-metadata/write-xml'
import type { GeneratedFile } from '../generators'
import { elementFile, type ResolvedTypes } from './builder'
import { buildMenuItemModel } from './menu-item-tree'
import type { Params } from './params'
import { contractClass, controllerClass, dataProviderClass } from './report-classes'
import { buildReportDefinition } from './report-definition'
import { dataSetFields, isLabelId, type ReportSuite, readReportSuite, type TempTable } from './report-params'
import { type TableFieldType, tableModel } from './table-tree'

const REPORT_NAMESPACE = 'Microsoft.Dynamics.AX.Metadata.V2'
/**
 * Types that aren't listed give undefined, and the column is then written without a DataType. Enum
 * columns arrive here with no type at all.
 */
const DATA_TYPES: Partial<Record<TableFieldType, string>> = {
  int: 'System.Int32',
  int64: 'System.Int64',
  real: 'System.Double',
  time: 'System.Int32',
  container: 'System.Byte[]',
  date: 'System.DateTime',
  utcdatetime: 'System.DateTime',
}
/** What a data set passes on to its provider: the system's parameters, and those that the contract reads. */
const DATA_SET_PARAMETERS = {
  AX_PartitionKey: 'System.String',
  AX_CompanyName: 'System.String',
  AX_UserContext: 'System.String',
  AX_RenderingCulture: 'System.String',
  AX_ReportContext: 'System.String',
  RecordRecId: 'System.Int64',
}
const OPTIONAL = { AllowBlank: 'true', Nullable: 'true' }
/**
 * Must declare each name in DATA_SET_PARAMETERS, because a data set maps its parameters to report
 * parameters of the same name. AX_RdpPreProcessedId is declared on the report only.
 */
const HIDDEN_PARAMETERS: Record<string, XmlNode> = {
  AX_PartitionKey: OPTIONAL,
  AX_UserContext: OPTIONAL,
  AX_RenderingCulture: OPTIONAL,
  AX_ReportContext: OPTIONAL,
  AX_CompanyName: {},
  RecordRecId: { DataType: 'System.Int64', Nullable: 'true' },
  AX_RdpPreProcessedId: OPTIONAL,
}

/** Returns the temporary tables, the three classes, the report and its two menu items. */
export function buildReportSuite(params: Params, types: ResolvedTypes): GeneratedFile[] {
  // Reading comes first, so parameters that it refuses stop the run before a file is built.
  const suite = readReportSuite(params, types)
  // Every temporary table gets the report's label and the same table type.
  const tableProperties = { Label: suite.label, TableType: suite.tableType }
  return [
    ...suite.tables.map(({ name, fields }) => elementFile(tableModel(name, fields, tableProperties))),
    contractClass(suite),
    dataProviderClass(suite),
    controllerClass(suite),
    { fileName: `${suite.name}.xml`, xml: buildReportXml(suite), methodSources: [], declaration: '' },
    ...menuItemFiles(suite),
  ]
}

/**
 * Every table becomes a data set, but only the first is passed to the design. Further data sets
 * are there for columns that are added later by hand.
 */
function buildReportXml({ name, dataProvider, designName, tables }: ReportSuite): string {
  const parameters = Object.entries(HIDDEN_PARAMETERS).map(([Name, properties]) => ({
    '@_xmlns': '',
    '@_i:type': 'AxReportParameter',
    Name,
    ...properties,
    UserVisibility: 'Hidden',
    DefaultValue: '',
    Values: '',
  }))
  // The definition goes in as plain text. Writing the report escapes it once more, on top of the
  // escaping it already contains.
  const design = {
    '@_xmlns': '',
    '@_i:type': 'AxReportPrecisionDesign',
    Name: designName,
    Text: buildReportDefinition(name, tables[0]),
    DisableIndividualTransformation: { Name: 'DisableIndividualTransformation' },
  }
  const report = {
    '@_xmlns:i': XMLNS_I,
    '@_xmlns': REPORT_NAMESPACE,
    Name: name,
    DataMethods: '',
    DataSets: { AxReportDataSet: tables.map((table) => dataSet(table, dataProvider)) },
    DefaultParameterGroup: {
      Name: { '@_xmlns': '', '#text': 'Parameters' },
      ReportParameterBases: { '@_xmlns': '', AxReportParameterBase: parameters },
    },
    Designs: { AxReportDesign: design },
    EmbeddedImages: '',
  }
  return serializeDocument({ AxReport: report })
}

function dataSet(table: TempTable, dataProvider: string): XmlNode {
  // A time column is typed System.Int32, for example, while the two columns of an enum stay
  // untyped. An undefined flag leaves its element out.
  const fields = dataSetFields(table).map(({ name, alias, caption, type, isOptional }) => ({
    Name: name,
    Alias: alias,
    Caption: caption,
    DataType: type && DATA_TYPES[type],
    DisableAutoCreateInDataRegion: isOptional ? 'true' : undefined,
    DisplayWidth: 'Auto',
    UserDefined: 'false',
  }))
  const parameters = Object.entries(DATA_SET_PARAMETERS).map(([name, type]) => ({
    Name: name,
    Alias: name,
    DataType: type,
    Parameter: name,
  }))
  // The query names the provider class and the table: report abc with table Tmp reads from
  // abcDP.Tmp. The provider offers a matching getter for each table.
  return {
    '@_xmlns': '',
    Name: table.name,
    DataSourceType: 'ReportDataProvider',
    Query: `SELECT * FROM ${dataProvider}.${table.name}`,
    FieldGroups: '',
    Fields: { AxReportDataSetField: fields },
    Parameters: { AxReportDataSetParameter: parameters },
  }
}

/**
 * Builds the normal item and the preview item, or nothing if the suite has no menu item.
 */
function menuItemFiles({ name, designName, controller, menuItem }: ReportSuite): GeneratedFile[] {
  if (!menuItem) return []
  // The two items differ in name and label only. Both open the same controller, which tells them
  // apart by the name of the calling item.
  const file = (itemName: string, label: string | undefined) =>
    elementFile(
      buildMenuItemModel('output', itemName, {
        Label: label,
        LinkedPermissionObject: name,
        LinkedPermissionObjectChild: designName,
        LinkedPermissionType: 'SSRSReport',
        Object: controller,
        ObjectType: 'Class',
      }),
    )
  const { label } = menuItem
  // The platform doesn't look up a label whose id is followed by text.
  const previewLabel = label && !isLabelId(label) ? `${label} (preview)` : label
  return [file(menuItem.name, label), file(menuItem.previewName, previewLabel)]
}
