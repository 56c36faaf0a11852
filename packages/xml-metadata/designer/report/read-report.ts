/*
 * Reads a report in two passes. An XML scan first locates each design and the span of its
 * definition, from which the design's state is built. The metadata reader then parses the text
 * with those definitions cut out and supplies the name, datasets and parameters. The offsets kept
 * in each state refer to the text as passed in, so writing definitions back needs that same text.
 * A scan error or another document type ends in a refusal.
 */
import { nodesOf, readMetadata } from '../../metadata-record'
import { isNode, textOf, type XmlNode, type XmlValue } from '../../object-tree'
import { contentEnd, type ElementSpan, scanXml, XmlError } from '../../scan-xml'
import { typeOf } from '../../write-xml'
import { decodeEntities } from './decode-entities'
import { type ReportDesignState, readDefinition, replaceDefinitions } from './design-state'
import { refusal } from './refusal'
import { NO_ATTRIBUTES, type RdlNode } from './scan-rdl'

export interface ReportDesignerDocument {
  name: string
  datasets: { name: string; type: string; source?: string }[]
  parameters: { name: string; dataType?: string; nullable?: boolean }[]
  /** A design without a readable definition has an opaque placeholder as its root. */
  designs: { name: string; root: RdlNode }[]
}

/** Reads an AxReport text. `designs` is parallel to `document.designs`. */
export function readReport(text: string): { document: ReportDesignerDocument; designs: ReportDesignState[] } {
  // Text without an AxReport tag skips the scan, so that another kind of document is refused below
  // by its type and not for a scan error.
  const designs = /<AxReport[\s>]/.test(text) ? readDesigns(text) : []
  // The definitions are most of the file and are already decoded, so the metadata reader gets the rest.
  const { type, raw } = readMetadata(replaceDefinitions(text, designs, () => ''))
  const report = raw?.AxReport
  if (type !== 'AxReport' || !isNode(report)) throw refusal(`expected an AxReport document, got ${type}`)
  const document = {
    name: textOf(report.Name),
    datasets: readDatasets(report),
    parameters: readParameters(report.DefaultParameterGroup),
    designs: designs.map((design) => ({ name: design.name, root: rootOf(design) })),
  }
  return { document, designs }
}

function readDesigns(text: string): ReportDesignState[] {
  return (childOf(scanReport(text), 'Designs')?.children ?? [])
    .filter(({ tag }) => tag === 'AxReportDesign')
    .map((design) => readDesign(text, design))
}

function scanReport(text: string): ElementSpan {
  try {
    return scanXml(text)
  } catch (error) {
    throw error instanceof XmlError ? refusal(`cannot scan AxReport XML: ${error.message}`) : error
  }
}

function readDesign(text: string, design: ElementSpan): ReportDesignState {
  const definition = childOf(design, 'Text')
  const [sourceTextStart, sourceTextEnd] = contentSpan(text, definition)
  // The order of the spreads matters: without a Text element, the null parseError must replace the
  // one that readDefinition returned for the empty span.
  return {
    name: decodeEntities(text.slice(...contentSpan(text, childOf(design, 'Name')))).trim(),
    auto: !definition,
    ...readDefinition(text.slice(sourceTextStart, sourceTextEnd)),
    ...(!definition && { parseError: null }),
    edited: false,
    sourceTextStart,
    sourceTextEnd,
  }
}

function childOf(parent: ElementSpan, tag: string): ElementSpan | undefined {
  return parent.children.find((child) => child.tag === tag)
}

/**
 * A missing element gives an empty span at 0, a self-closed one an empty span just after its tag.
 */
function contentSpan(text: string, element: ElementSpan | undefined): [start: number, end: number] {
  if (!element) return [0, 0]
  return [element.openEnd, element.selfClosed ? element.openEnd : contentEnd(text, element)]
}

function rootOf({ auto, parsed }: ReportDesignState): RdlNode {
  const tag = auto ? 'AxReportAutoDesign' : 'Report'
  return parsed?.root ?? { tag, attributes: NO_ATTRIBUTES, children: [], opaque: true }
}

function readDatasets(report: XmlNode): ReportDesignerDocument['datasets'] {
  return nodesOf(report.DataSets, 'AxReportDataSet').flatMap((dataset) => {
    const name = textOf(dataset.Name)
    const query = textOf(dataset.Query).trim()
    // A query "select * from CustTrans.AccountNum" gives CustTrans. Any other query is its own
    // source, and a blank one leaves the field out.
    const source = /^SELECT\s+\*\s+FROM\s+([A-Z_]\w*)\./i.exec(query)?.[1] ?? query
    return name ? [{ name, type: textOf(dataset.DataSourceType), ...(source && { source }) }] : []
  })
}

/**
 * Groups are flattened: the parameters of a group take its place in the list, at any depth, and
 * the group itself is not listed.
 */
function readParameters(group: XmlValue | undefined): ReportDesignerDocument['parameters'] {
  if (!isNode(group)) return []
  return nodesOf(group.ReportParameterBases, 'AxReportParameterBase').flatMap((entry) => {
    if (typeOf(entry) === 'AxReportParameterGroup') return readParameters(entry)
    const name = textOf(entry.Name)
    const dataType = textOf(entry.DataType)
    // An absent or empty element leaves nullable out, which keeps it distinct from an explicit
    // false.
    const nullable = textOf(entry.Nullable)
    return name
      ? [{ name, ...(dataType && { dataType }), ...(nullable && { nullable: nullable === 'true' }) }]
      : []
  })
}
