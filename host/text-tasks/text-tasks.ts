// Each task loads its code with its first run, in the thread that runs it.
import type { ProjectData } from '../projects/rnrproj'

const loadProjects = () => import('../projects/rnrproj')

/** The work on texts from outside that can take longer than the host may be blocked. All results can be cloned. */
export const textTasks = {
  parseProject: async (text: string) => (await loadProjects()).parseProject(text),
  /** Returns null if a rewrite would damage the file. */
  async parseMergeableProject(text: string) {
    const { isMergeableProjectDocument, parseProject } = await loadProjects()
    return isMergeableProjectDocument(text) ? parseProject(text) : null
  },
  mergeProject: async (text: string, data: ProjectData) => (await loadProjects()).mergeProject(text, data),
  rewriteElementRefs: async (
    text: string,
    element: { axType: string; name: string },
    newName: string | null,
  ) => (await loadProjects()).rewriteElementRefs(text, element, newName),
  hasContentReferences: async (text: string) => (await loadProjects()).contentReferences(text).length > 0,
  async renameElement(xml: string, oldName: string, newName: string) {
    const { renameNameAndDeclaration } = await import('@tarn-forge/xml-metadata/rename-declaration')
    return renameNameAndDeclaration(xml, oldName, newName)
  },
  parseTestResults: async (xml: string) =>
    (await import('../xpp-tests/parse-results')).parseTestResultsXml(xml),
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
