// Each task loads its code with its first run, in the thread that runs it.
import type { ViewOptions } from '@tarn-forge/ai-tools'
import type { MenuItemKind } from '@tarn-forge/scaffolding/builders/menu-item-tree'
import type { TableFields } from '@tarn-forge/xml-metadata/data-source-fields'
import type { ModelDescriptorPatch } from '@tarn-forge/xml-metadata/model-descriptor'
import type { SourcePosition } from '@tarn-forge/xml-metadata/xpp-position'
import type { ProjectData, RewrittenElement } from '../projects/rnrproj'
import type { TestCaseResult, TestRunRequest } from '../xpp-tests/channels'

const loadProjects = () => import('../projects/rnrproj')

/** The work on texts from outside that can take longer than the host may be blocked. All results can be cloned. */
const textTasks = {
  parseProject: async (text: string) => (await loadProjects()).parseProject(text),
  /** Returns null if a rewrite would damage the file. */
  async parseMergeableProject(text: string) {
    const { isMergeableProjectDocument, parseProject } = await loadProjects()
    return isMergeableProjectDocument(text) ? parseProject(text) : null
  },
  mergeProject: async (text: string, data: ProjectData) => (await loadProjects()).mergeProject(text, data),
  rewriteElementRefs: async (text: string, element: RewrittenElement, newName: string | null) =>
    (await loadProjects()).rewriteElementRefs(text, element, newName),
  hasContentReferences: async (text: string) => (await loadProjects()).contentReferences(text).length > 0,
  readMetadata: async (xml: string) =>
    (await import('@tarn-forge/xml-metadata/metadata-record')).readMetadata(xml),
  /** Returns what the proposed text of an element has in addition to the current one. */
  listNewParts: async (current: string | null, proposed: string) =>
    (await import('@tarn-forge/xml-metadata/new-parts')).listNewParts(current, proposed),
  updateModelDescriptor: async (text: string, patch: ModelDescriptorPatch) =>
    (await import('@tarn-forge/xml-metadata/model-descriptor')).updateModelDescriptor(text, patch),
  readElementCode: async (xml: string, type: string) =>
    (await import('../scaffold/element-code')).readElementCode(xml, type),
  /** Returns an element as the chat's model sees it. */
  viewElement: async (xml: string, options: ViewOptions) =>
    (await import('@tarn-forge/ai-tools')).viewElement(xml, options),
  /** Returns the text of an element file with the chat's changes. */
  proposeText: async (path: string, current: string | null, fields: unknown, tableFields: TableFields) =>
    (await import('@tarn-forge/ai-tools')).proposeText(path, current, fields, tableFields),
  /** Returns the lines that the chat's write changes, for its approval. */
  previewWrite: async (current: string | null, proposed: string) =>
    (await import('../chat/approval-preview')).writePreview(current, proposed),
  keepsEdits: async (versions: [string, string], written: [string, string]) =>
    (await import('../chat/approval-preview')).keepsEdits(versions, written),
  async mergeMenuItem(menuXml: string, name: string, submenuPath?: string, kind?: MenuItemKind) {
    const { mergeMenuItemIntoMenu } = await import('@tarn-forge/scaffolding/builders/menu-builder')
    return mergeMenuItemIntoMenu(menuXml, name, submenuPath, kind)
  },
  async findXppPositions(xml: string, positions: SourcePosition[]) {
    const { createXppPositionFinder } = await import('@tarn-forge/xml-metadata/xpp-position')
    return positions.map(createXppPositionFinder(xml))
  },
  compareLines: async (oldText: string, newText: string) =>
    (await import('../build/move-line')).compareLines(oldText, newText),
  async renameElement(xml: string, oldName: string, newName: string) {
    const { renameNameAndDeclaration } = await import('@tarn-forge/xml-metadata/rename-declaration')
    return renameNameAndDeclaration(xml, oldName, newName)
  },
  /** Reads the result files of a test run. `fileRows` counts its outcomes; `results` has those of the console, too. */
  async readTestResults(files: string[], consoleRows: TestCaseResult[], request: TestRunRequest) {
    const [{ parseTestResultsXml }, { mergeResults }] = await Promise.all([
      import('../xpp-tests/parse-results'),
      import('../xpp-tests/run-report'),
    ])
    const rows = files.flatMap(parseTestResultsXml)
    return { fileRows: rows.length, results: mergeResults(consoleRows, rows, request) }
  },
}

export type TextTasks = typeof textTasks

/** Runs a task and resolves with its result. It rejects with the task's error, which keeps only its message. */
export type RunTextTask = <Name extends keyof TextTasks>(
  name: Name,
  ...args: Parameters<TextTasks[Name]>
) => ReturnType<TextTasks[Name]>

export const runInThisThread: RunTextTask = (name, ...args) => {
  const task = textTasks[name] as (...args: unknown[]) => ReturnType<TextTasks[typeof name]>
  return task(...args)
}
