// The RDL of a new precision design. It is written as text because the XML writer would sort the children of
// `Style` and others by the order of the metadata elements with the same tags.
import { XML_DECLARATION } from '@tarn-forge/xml-metadata/object-tree'
import { escapeAttribute, escapeText } from '@tarn-forge/xml-metadata/write-xml'
import { dataSetFields, isLabelId, type TempTable } from './report-params'

/**
 * One entry per line of output. Parents indent the lines of their children, and the lines are
 * joined only at the very end.
 */
type Lines = string[]

const RDL_NAMESPACE = 'http://schemas.microsoft.com/sqlserver/reporting/2008/01/reportdefinition'
const DESIGNER_NAMESPACE = 'http://schemas.microsoft.com/SQLServer/reporting/reportdesigner'
const EXPRESSION_DIALOG =
  'Microsoft.Dynamics.Framework.Design.Reports.ExpressionEditor.ExpressionEditorDialog, Microsoft.Dynamics.Framework.Design.Reports'
/**
 * Fits the body of 7.5 inches, which is what an 8.5 inch page leaves between two margins of 0.5.
 */
const TABLE_WIDTH_INCHES = 7.25
const FNV_OFFSET_BASIS = 0x811c9dc5
const FNV_PRIME = 0x01000193

/** Returns a report definition that shows the table's fields as columns. */
export function buildReportDefinition(reportName: string, table: TempTable): string {
  const margin = '0.5in'
  const report = element(
    `Report xmlns:rd="${DESIGNER_NAMESPACE}" xmlns="${RDL_NAMESPACE}"`,
    element('Body', element('ReportItems', tablix(table)), texts({ Height: '2in' }), element('Style')),
    texts({ Width: '7.5in' }),
    element(
      'Page',
      texts({ InteractiveHeight: '11in', InteractiveWidth: '8.5in' }),
      texts({ LeftMargin: margin, RightMargin: margin, TopMargin: margin, BottomMargin: margin }),
      element('Style'),
    ),
    texts({
      Language: 'en-US',
      'rd:ReportID': deterministicReportGuid(reportName),
      'rd:ReportUnitType': 'Inch',
      'rd:ExpressionDialog': EXPRESSION_DIALOG,
    }),
  )
  // An XML declaration is valid only at the very start of a document, so it comes before the root
  // element.
  return [XML_DECLARATION, ...report].join('\n')
}

/** The id is a hash of the name, so that the preview and the written file are identical. */
function deterministicReportGuid(reportName: string): string {
  // Four differently seeded 32-bit hashes of eight hex digits each supply the 32 digits of a GUID.
  const digits = [0, 1, 2, 3]
    .map((seed) => {
      let hash = FNV_OFFSET_BASIS ^ seed
      // FNV-1a: the character is mixed in before the multiplication. Math.imul keeps the product
      // to 32 bits, where a normal multiplication would lose low digits.
      for (const character of `${reportName}#${seed}`)
        hash = Math.imul(hash ^ character.charCodeAt(0), FNV_PRIME)
      // The shift makes the number unsigned, since a negative one would print a minus sign. The
      // padding keeps leading zeros, so that the digit positions used below hold.
      return (hash >>> 0).toString(16).padStart(8, '0')
    })
    .join('')
  // Overwrites the 13th digit with 4 and the 17th with a, the marks of a random GUID in the
  // standard layout, and puts in the hyphens. The last twelve digits are left as they are.
  return digits.replace(/^(.{8})(.{4}).(.{3}).(.{3})/, '$1-$2-4$3-a$4-')
}

function tablix(table: TempTable): Lines {
  // An enum's name column is dropped and its label column stays. Each field thus keeps one column,
  // and as a table has at least one field, the width below is never divided by zero.
  const fields = dataSetFields(table).filter(({ isOptional }) => !isOptional)
  // Number removes trailing zeros: two columns give 3.62500 and then 3.625in.
  const width = `${Number((TABLE_WIDTH_INCHES / fields.length).toFixed(5))}in`
  const member = element('TablixMember')
  const row = (cells: Lines[]) =>
    element('TablixRow', texts({ Height: '0.25in' }), element('TablixCells', ...cells))
  // The hierarchies must match the body: one column member per column, and two row members for the
  // two rows. The first is the fixed header, the second the Details group, which repeats for each
  // record. Two rows of 0.25 inches make up the height of 0.5.
  return element(
    'Tablix Name="Tablix1"',
    element(
      'TablixBody',
      element('TablixColumns', ...fields.map(() => element('TablixColumn', texts({ Width: width })))),
      element(
        'TablixRows',
        row(
          fields.map(({ name, caption }) => cell(`Hdr${name}`, captionText(caption), { FontWeight: 'Bold' })),
        ),
        row(fields.map(({ name }) => cell(name, `=Fields!${name}.Value`))),
      ),
    ),
    element('TablixColumnHierarchy', element('TablixMembers', ...fields.map(() => member))),
    element(
      'TablixRowHierarchy',
      element(
        'TablixMembers',
        member,
        element('TablixMember', element('Group Name="Details"'), element('TablixMembers', member)),
      ),
    ),
    texts({ DataSetName: table.name, Top: '0.25in', Height: '0.5in', Width: `${TABLE_WIDTH_INCHES}in` }),
    element('Style', noBorder()),
  )
}

/** A label is looked up in the language of whoever reads the report. */
const captionText = (caption: string) => (isLabelId(caption) ? `=Labels!${caption}` : caption)

/**
 * Names of text boxes must be unique within a report, which is why header cells are called Hdr
 * plus the column name. Entries in font come last and override the defaults.
 */
function cell(name: string, value: string, font?: Record<string, string>): Lines {
  const run = element(
    'TextRun',
    texts({ Value: value }),
    element('Style', texts({ FontFamily: 'Tahoma', FontSize: '8pt', ...font })),
  )
  const padding = { PaddingLeft: '2pt', PaddingRight: '2pt', PaddingTop: '2pt', PaddingBottom: '2pt' }
  const textbox = element(
    `Textbox Name="${escapeAttribute(name)}"`,
    texts({ CanGrow: 'true', KeepTogether: 'true' }),
    element('Paragraphs', element('Paragraph', element('TextRuns', run))),
    texts({ 'rd:DefaultName': name }),
    element('Style', noBorder(), texts({ VerticalAlign: 'Middle', ...padding })),
  )
  return element('TablixCell', element('CellContents', textbox))
}

function noBorder(): Lines {
  return element('Border', texts({ Style: 'None' }))
}

/** `start` is the tag, followed by its attributes if it has any. */
function element(start: string, ...children: Lines[]): Lines {
  // Only a call without child arguments gives a self-closing tag. An empty list as a child still
  // gives an opening and a closing tag.
  if (children.length === 0) return [`<${start} />`]
  // Adds two spaces per level of nesting. The closing tag repeats the start up to its first space,
  // which cuts off the attributes.
  return [`<${start}>`, ...children.flat().map((line) => `  ${line}`), `</${start.split(' ')[0]}>`]
}

/**
 * Text is escaped here, so callers pass it raw. Tags are written as given and in the order of the
 * object's keys.
 */
function texts(values: Record<string, string>): Lines {
  return Object.entries(values).map(([tag, text]) => `<${tag}>${escapeText(text)}</${tag}>`)
}
