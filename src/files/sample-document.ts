/** Shown at startup while the default metadata root is in use. No file exists at this URI. */
export const sampleDocument = [
  'file:///sample.xpp',
  'sample.xpp',
  `/// <summary>
/// Invoices sales orders.
/// </summary>
public class SalesOrderService
{
    public void process(SalesId _salesId)
    {
        SalesTable salesTable;

        ttsBegin;
        select firstonly forupdate salesTable
            where salesTable.SalesId == _salesId;

        if (salesTable)
        {
            salesTable.SalesStatus = SalesStatus::Invoiced;
            salesTable.update();
            info(strFmt("Order %1 invoiced", _salesId));
        }
        ttsCommit;
    }
}
`,
  'xpp',
] as const
