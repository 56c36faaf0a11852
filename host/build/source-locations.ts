import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { SourcePosition } from '@tarn-forge/xml-metadata/xpp-position'
import type { AotService } from '../aot/aot-service'
import { readTextFile } from '../disk/text-file'
import type { HostContext } from '../host-context'

/** Where a build tool found something, such as "dynamics://Class/MyClass/Method/run". */
interface ToolLocation {
  file?: string
  line?: number
  column?: number
}

type Index = Pick<AotService, 'isReady' | 'aotIndexRequest'>

const ELEMENT = /^dynamics:\/\/(\w+)\/([^/]+)/

/**
 * The tools name elements, and count lines in an element's assembled X++ source. Returns the findings with the
 * elements' files, and with lines and columns as an editor shows them. Elements that the index doesn't know stay.
 */
export async function locateInFiles<Finding extends ToolLocation>(
  findings: Finding[],
  root: string,
  index: Index,
  runTextTask: HostContext['runTextTask'],
): Promise<Finding[]> {
  const elements = [...new Set(findings.flatMap(({ file }) => (file && ELEMENT.exec(file)?.[0]) || []))]
  if (elements.length === 0 || !index.isReady()) return findings
  const paths = await findFiles(elements, index)
  const located = [...findings]
  /** By relative path, the findings that have a line in that file. */
  const byFile = new Map<string, { at: number; position: SourcePosition }[]>()
  for (const [at, finding] of findings.entries()) {
    const relPath = finding.file && paths.get(ELEMENT.exec(finding.file)?.[0] ?? '')
    if (!relPath) continue
    const { line, column = 1 } = finding
    const file = pathToFileURL(join(root, relPath)).href
    located[at] = { ...finding, file, line: undefined, column: undefined }
    if (!line) continue
    const inFile = byFile.get(relPath) ?? []
    inFile.push({ at, position: { line, column } })
    byFile.set(relPath, inFile)
  }
  for (const [relPath, inFile] of byFile) {
    // An element that can't be read any longer has no positions.
    const text = await readTextFile(join(root, relPath)).catch(() => '')
    const wanted = inFile.map(({ position }) => position)
    const found = await runTextTask('findXppPositions', text, wanted)
    for (const [index, { at }] of inFile.entries()) Object.assign(located[at]!, found[index])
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
