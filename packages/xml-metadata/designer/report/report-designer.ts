import {
  lineIndent,
  newlineOf,
  nodeAt,
  type ParsedDesign,
  type ReportDesignState,
  rangeOf,
  replaceDefinitions,
  replacement,
  requireParsed,
  withSplice,
} from './design-state'
import { addReportItem, moveNode, removeNode, setNodeAttribute, setNodeText } from './rdl-edits'
import { readReport } from './read-report'
import { refusal } from './refusal'
import { validateReport } from './validate-report'

export type ReportDesignerSession = ReturnType<typeof openReportDesignerSession>

/**
 * Opens an AxReport text to edit the report definitions (RDL) of its designs. Everything outside an edited range
 * keeps its bytes. A refused call throws an error that starts with "report designer: " and changes nothing.
 */
export function openReportDesignerSession(sourceText: string) {
  const { document, designs } = readReport(sourceText)

  function designAt(index: number): ReportDesignState {
    const design = designs[index]
    if (!design) throw refusal(`design index ${index} out of range (0..${designs.length - 1})`)
    return design
  }

  function parsedDesign(index: number): ParsedDesign {
    return requireParsed(designAt(index))
  }

  /** Turns a pure edit into an operation that takes a design index and keeps the result. */
  function operation<Args extends unknown[]>(edit: (design: ParsedDesign, ...args: Args) => ParsedDesign) {
    return (index: number, ...args: Args): void => {
      const { state, parsed } = edit(parsedDesign(index), ...args)
      Object.assign(designAt(index), state)
      document.designs[index]!.root = parsed.root
    }
  }

  const replaceRange = operation(({ state }, start: number, end: number, rdl: string) =>
    withSplice(state, replacement(state, start, end, rdl)),
  )

  return {
    sourceText,
    document,
    designs,
    designAt,
    parsedDesign,
    nodeAt,
    rangeOf,
    newlineOf,
    lineIndent,
    setNodeAttribute: operation(setNodeAttribute),
    setNodeText: operation(setNodeText),
    addReportItem: operation(addReportItem),
    removeNode: operation(removeNode),
    moveNode: operation(moveNode),
    /** Replaces the RDL between two offsets of `design.decoded`. */
    applyDecodedEdit: (design: ReportDesignState, start: number, end: number, rdl: string) =>
      replaceRange(designs.indexOf(design), start, end, rdl),
    validate: () => validateReport(document, designs),
    /** Returns the AxReport text with the edits so far. */
    serialize: () => replaceDefinitions(sourceText, designs, ({ escaped }) => escaped),
  }
}
