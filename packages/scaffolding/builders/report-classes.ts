// The X++ of a new report: its data contract, data provider and controller.
import type { GeneratedFile } from '../generators'
import { classFile } from './class-builder'
import type { ReportSuite, TempTable } from './report-params'

/**
 * The member name RecordRecId is also the name of the hidden report parameter, so the two must
 * change together. The method both reads and sets the value: called without an argument, it
 * assigns the field to itself.
 */
const PARM_RECORD = `[
    DataMemberAttribute('RecordRecId'),
    SysOperationControlVisibilityAttribute(false)
]
public RecId parmRecordRecId(RecId _recordRecId = recordRecId)
{
    recordRecId = _recordRecId;
    return recordRecId;
}`

/**
 * Declares the recordRecId field that PARM_RECORD reads and writes.
 */
export function contractClass({ contract }: ReportSuite): GeneratedFile {
  const declaration = `
[DataContractAttribute]
public class ${contract}
{
    RecId recordRecId;
}
`
  return classFile(contract, declaration, [PARM_RECORD])
}

/**
 * Each table becomes a buffer held by the class. processReport is meant to fill these buffers, and
 * the getters then read from the same ones.
 */
export function dataProviderClass({ contract, dataProvider, tables }: ReportSuite): GeneratedFile {
  const declaration = `
[
    SRSReportParameterAttribute(classstr(${contract}))
]
public class ${dataProvider} extends SRSReportDataProviderBase
{
${tables.map((table) => `    ${table.name} ${variableOf(table)};`).join('\n')}
}
`
  const processReport = `/// <summary>
/// Fills the report temporary tables. Called by Reporting Services.
/// </summary>
public void processReport()
{
    ${contract} contract = this.parmDataContract() as ${contract};

    // TODO: read the source data and insert it into the temporary tables.
    // The calling record context is contract.parmRecordRecId().
}`
  // There is one getter per table, in the order of the tables, followed by the method that fills
  // them.
  return classFile(dataProvider, declaration, [...tables.map(dataSetGetter), processReport])
}

export function controllerClass({
  name,
  label,
  designName,
  contract,
  controller,
  menuItem,
}: ReportSuite): GeneratedFile {
  const declaration = `
/// <summary>
/// The ${controller} class runs the ${name} report.
/// </summary>
public class ${controller} extends SrsReportRunController
{
}
`
  // ssrsReportStr is checked by the compiler, so the class needs a report and a design with
  // exactly these names. The report's name is the dialog caption if there is no label.
  const main = `public static void main(Args _args)
{
    ${controller} controller = new ${controller}();

    controller.parmReportName(ssrsReportStr(${name}, ${designName}));
    controller.parmArgs(_args);
    controller.parmDialogCaption(${stringLiteral(label ?? name)});
    controller.startOperation();
}`
  // Runs before the dialog and hands the calling record's id to the contract. The preview
  // statements begin and end with a line break, so the method's closing brace stands on its own
  // line with or without them.
  const prePrompt = `protected void prePromptModifyContract()
{
    ${contract} contract = this.parmReportContract().parmRdpContract() as ${contract};

    // Hidden parameter: the record the report was launched from.
    if (args && args.record())
    {
        contract.parmRecordRecId(args.record().RecId);
    }
${menuItem ? previewStatements(menuItem.previewName) : ''}}`
  return classFile(controller, declaration, [main, prePrompt])
}

/**
 * The attribute ties the method to its data set by the table's name. For a table Lines the method
 * is getLines and selects from the variable lines.
 */
function dataSetGetter(table: TempTable): string {
  return `/// <summary>
/// Gets the ${table.name} data set for the report.
/// </summary>
[SRSReportDataSetAttribute(tablestr(${table.name}))]
public ${table.name} get${table.name}()
{
    select ${variableOf(table)};
    return ${variableOf(table)};
}`
}

/** The compiler checks the name in `menuItemOutputStr`, so these statements need the menu item to exist. */
function previewStatements(menuItemName: string): string {
  // A preview goes to the screen with neither a dialog nor the last used values. The normal item
  // gets both, as each setting is the negated flag.
  return `
    // Preview menu item: straight to screen, no report dialog.
    boolean isPreview = args.menuItemName() == menuItemOutputStr(${menuItemName});
    if (isPreview)
    {
        this.parmReportContract().parmPrintSettings().printMediumType(SRSPrintMediumType::Screen);
    }
    this.parmShowDialog(!isPreview);
    this.parmLoadFromSysLastValue(!isPreview);
`
}

/**
 * The declaration and the getters both take the variable's name from here, so they agree: TmpLines
 * becomes tmpLines.
 */
function variableOf({ name }: TempTable): string {
  return name.charAt(0).toLowerCase() + name.slice(1)
}

function stringLiteral(text: string): string {
  // Backslashes and quotes are escaped before line breaks are replaced. In the opposite order, the
  // backslash of each new \n would be doubled and the text would show it literally. A carriage
  // return with a line feed counts as one break.
  return `"${text.replace(/[\\"]/g, '\\$&').replace(/\r\n?|\n/g, '\\n')}"`
}
