/*
 * Builds a report around a definition of about 2 MB and times opening it, setting a text and
 * moving an item. Opening is compared with reading the definition as plain XML, and both edits are
 * compared with opening. The edits work on a session that is opened before the timing, so their
 * times do not include opening it.
 */
import { openReportDesignerSession, readMetadata } from '@tarn-forge/xml-metadata'
import { escapeText } from '@tarn-forge/xml-metadata/write-xml'
import { fastestTimes, type Measure } from './figure'

const TEXTBOX = `    <Textbox Name="Amount">
      <CanGrow>true</CanGrow>
      <Paragraphs>
        <Paragraph>
          <Value>=Fields!Amount.Value &amp; " EUR"</Value>
          <Style />
        </Paragraph>
      </Paragraphs>
      <Top>0.25in</Top>
    </Textbox>
`

export const measure: Measure = async () => {
  // repeat drops the fraction: 2,000,000 / 256 characters gives 7,812 text boxes, enough for the
  // positions 3000 and 5000 used below.
  const rdl = `<Report>\n  <ReportItems>\n${TEXTBOX.repeat(2e6 / TEXTBOX.length)}  </ReportItems>\n</Report>`
  // The definition is stored as text inside the report, so its markup is escaped once more.
  const design = `<AxReportDesign><Name>Report</Name><Text>${escapeText(rdl)}</Text></AxReportDesign>`
  const report = `<AxReport><Name>Big</Name><Designs>${design}</Designs></AxReport>`
  const session = openReportDesignerSession(report)
  const [read, open, setText, move] = await fastestTimes(
    () => readMetadata(rdl),
    () => openReportDesignerSession(report),
    () => session.setNodeText(0, [0, 3000, 0], 'false'),
    () => session.moveNode(0, [0, 10], [0], 5000),
  )
  const opening = { name: 'opening that report', value: open! }
  return [
    {
      name: 'opening a report with a 2 MB definition',
      value: open!,
      unit: 'ms',
      baseline: { name: 'reading the definition as plain XML', value: read! },
      aim: 4,
    },
    { name: 'setting a text in a 2 MB definition', value: setText!, unit: 'ms', baseline: opening, aim: 2 },
    { name: 'moving an item in a 2 MB definition', value: move!, unit: 'ms', baseline: opening, aim: 2 },
  ]
}
