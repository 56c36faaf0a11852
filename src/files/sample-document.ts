/** What a first start shows, while the metadata folder is still the application's own. Its URI names no real file. */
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
