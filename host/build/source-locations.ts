import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { createXppPositionFinder, type SourcePosition } from '@tarn-forge/xml-metadata/xpp-position'
import type { AotService } from '../aot/aot-service'
import { readTextFile } from '../disk/text-file'

/** Where a build tool found something, such as "dynamics://Class/MyClass/Method/run". */
interface ToolLocation {
  file?: string
  line?: number
  column?: number
}

type Index = Pick<AotService, 'isReady' | 'aotIndexRequest'>
type PositionFinder = (position: SourcePosition) => SourcePosition | null

const ELEMENT = /^dynamics:\/\/(\w+)\/([^/]+)/

/**
 * The tools name elements, and count lines in an element's assembled X++ source. Returns the findings with the
 * elements' files, and with lines and columns as an editor shows them. Elements that the index doesn't know stay.
 */
export async function locateInFiles<Finding extends ToolLocation>(
  findings: Finding[],
  root: string,
  index: Index,
): Promise<Finding[]> {
  const elements = [...new Set(findings.flatMap(({ file }) => (file && ELEMENT.exec(file)?.[0]) || []))]
  if (elements.length === 0 || !index.isReady()) return findings
  const paths = await findFiles(elements, index)
  const finders = new Map<string, PositionFinder>()
  const located: Finding[] = []
  for (const finding of findings) {
    const element = finding.file && ELEMENT.exec(finding.file)?.[0]
    const relPath = element && paths.get(element)
    if (!relPath) {
      located.push(finding)
      continue
    }
    const path = join(root, relPath)
    if (finding.line && !finders.has(relPath)) finders.set(relPath, await readPositions(path))
    const { line, column = 1 } = finding
    const position = line ? finders.get(relPath)?.({ line, column }) : undefined
    located.push({
      ...finding,
      file: pathToFileURL(path).href,
      line: position?.line,
      column: position?.column,
    })
  }
  return located
}

/** Prefers the element of the type that the tool names, because a form often has the name of its table. */
async function findFiles(elements: string[], index: Index): Promise<Map<string, string>> {
  const candidates = elements.flatMap((element) => {
    const [, kind = '', name = ''] = ELEMENT.exec(element) ?? []
    // The compiler reports data entities as views.
    const types = kind.toLowerCase() === 'view' ? ['AxView', 'AxDataEntityView'] : [`Ax${kind}`]
    return [...types, undefined].map((type) => ({ element, query: { name, type } }))
  })
  const { elements: rows } = await index.aotIndexRequest('lookup', {
    queries: candidates.map(({ query }) => query),
  })
  const files = new Map<string, string>()
  for (const [at, { element }] of candidates.entries()) {
    const row = rows[at]
    if (row && !files.has(element)) files.set(element, row.file_path)
  }
  return files
}

/** An element that can't be read any longer has no positions. */
async function readPositions(path: string): Promise<PositionFinder> {
  const text = await readTextFile(path).catch(() => '')
  return createXppPositionFinder(text)
}
