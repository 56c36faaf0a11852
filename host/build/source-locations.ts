import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { SourcePosition } from '@tarn-forge/xml-metadata/xpp-position'
import type { AotService } from '../aot/aot-service'
import type { HostContext } from '../host-context'
import type { SourceTexts } from './source-texts'

/** Where a build tool found something, such as "dynamics://Class/MyClass/Method/run". */
interface ToolLocation {
  file?: string
  /** The package that was being built. */
  module?: string
  line?: number
  column?: number
}

type Index = Pick<AotService, 'isReady' | 'aotIndexRequest'>

/** Reading thousands of files one after another would take several times as long. */
const FILES_AT_ONCE = 32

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
  sources: Pick<SourceTexts, 'read'>,
): Promise<Finding[]> {
  const elements = new Map(
    findings.flatMap((finding) => elementOf(finding) ?? []).map((element) => [element.key, element]),
  )
  if (elements.size === 0 || !index.isReady()) return findings
  const paths = await findFiles([...elements.values()], index)
  const located = [...findings]
  /** By relative path, the positions in `findings` of those in that file. */
  const byFile = new Map<string, number[]>()
  for (const [at, finding] of findings.entries()) {
    const relPath = paths.get(elementOf(finding)?.key ?? '')
    if (!relPath) continue
    const inFile = byFile.get(relPath)
    if (inFile) inFile.push(at)
    else byFile.set(relPath, [at])
  }
  const files = [...byFile]
  for (let start = 0; start < files.length; start += FILES_AT_ONCE)
    await Promise.all(files.slice(start, start + FILES_AT_ONCE).map(locateInFile))
  return located

  async function locateInFile([relPath, inFile]: [string, number[]]) {
    const path = join(root, relPath)
    const file = pathToFileURL(path).href
    for (const at of inFile) located[at] = { ...findings[at]!, file, line: undefined, column: undefined }
    const withLine = inFile.filter((at) => findings[at]!.line)
    if (withLine.length === 0) return
    const text = await sources.read(path)
    if (text === null) return
    const wanted = withLine.map(
      (at): SourcePosition => ({ line: findings[at]!.line!, column: findings[at]!.column ?? 1 }),
    )
    const found = await runTextTask('findXppPositions', text, wanted)
    for (const [index, at] of withLine.entries()) Object.assign(located[at]!, found[index])
  }
}

interface ToolElement {
  key: string
  kind: string
  name: string
  module?: string
}

function elementOf({ file = '', module }: ToolLocation): ToolElement | undefined {
  const [element, kind = '', name = ''] = ELEMENT.exec(file) ?? []
  return element === undefined ? undefined : { key: `${element} ${module}`, kind, name, module }
}

/**
 * Prefers the element of the built package, whose model mostly has the same name, and of the type that the tool names,
 * because a form often has the name of its table.
 */
async function findFiles(elements: ToolElement[], index: Index): Promise<Map<string, string>> {
  const candidates = elements.flatMap(({ key, kind, name, module }) => {
    // The compiler reports data entities as views.
    const types = kind.toLowerCase() === 'view' ? ['AxView', 'AxDataEntityView'] : [`Ax${kind}`]
    const ofModule = module === undefined ? [] : types.map((type) => ({ name, type, model: module }))
    return [...ofModule, ...types.map((type) => ({ name, type })), { name }].map((query) => ({ key, query }))
  })
  const { elements: rows } = await index.aotIndexRequest('lookup', {
    queries: candidates.map(({ query }) => query),
  })
  const files = new Map<string, string>()
  for (const [at, { key }] of candidates.entries()) {
    const row = rows[at]
    if (row && !files.has(key)) files.set(key, row.file_path)
  }
  return files
}
