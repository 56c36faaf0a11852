import { bridge } from '../bridge'
import { showToast } from '../toast/toast'
import type { Workbench } from '../workbench/workbench'

/** Reads the element from a location such as "dynamics://Class/MyClass/Method/run". */
export function parseDynamicsUri(uri: string): { type: string; name: string } | null {
  const [, type, name] = /^dynamics:\/\/(\w+)\/([^/]+)/.exec(uri) ?? []
  return type && name ? { type, name } : null
}

/**
 * Opens the element that a build tool's location names. `line` counts in the element's X++ source; without one
 * the cursor stays where it is. Does nothing for other locations and for elements that are not in the index.
 */
export async function openDynamicsUri(
  { opener, editorGroups }: Pick<Workbench, 'opener' | 'editorGroups'>,
  uri: string,
  line?: number,
  column?: number,
): Promise<void> {
  const location = parseDynamicsUri(uri)
  if (!location) return
  const [relPath, { xmlPositionOfXpp }] = await Promise.all([
    findElementFile(location.type, location.name),
    import('@tarn-forge/xml-metadata/xpp-position'),
  ])
  if (!relPath) return
  try {
    await opener.openSource(relPath)
  } catch {
    return showToast(`could not open ${relPath}`, 'error')
  }
  if (!line) return
  const position = xmlPositionOfXpp(editorGroups.activeEditor().getValue(), { line, column: column || 1 })
  if (position) opener.reveal(position.line, position.column)
}

/** Prefers the element of this type, because a form often has the name of its table. */
async function findElementFile(kind: string, name: string): Promise<string | undefined> {
  // The compiler reports data entities as views.
  const types = kind.toLowerCase() === 'view' ? ['AxView', 'AxDataEntityView'] : [`Ax${kind}`]
  for (const type of [...types, undefined]) {
    const { elements } = await bridge.aot.elements({ search: name, type, limit: 10 })
    const match = elements.find((element) => element.name.toLowerCase() === name.toLowerCase())
    if (match) return match.file_path
  }
  return undefined
}
