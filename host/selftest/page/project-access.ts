import { messageOf } from '@tarn-forge/common/ipc-result'
import { queryAll, settle, sleep } from './page-access'

export const textOf = (element: Element) => element.textContent.trim()

/** Lets `steps` fill a record. If they throw, returns the message and what was gathered until then. */
export async function gather<Fields>(steps: (record: Partial<Fields>) => Promise<void>) {
  const record: Partial<Fields> = {}
  try {
    await steps(record)
    return record
  } catch (error) {
    return { error: messageOf(error), partial: record }
  }
}

/** Right-clicks the row at the client point (`at`, `at`), returns the texts of the menu's items and closes it. */
export async function readContextMenu(row: Element, menuId: string, at: number, pauseMs: number) {
  const items = () => queryAll(`#${menuId} .aot-context-item`).map(textOf)
  row.dispatchEvent(
    new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX: at, clientY: at }),
  )
  await settle(pauseMs, () => items().length)
  const texts = items()
  document.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }))
  await sleep(200)
  return texts
}

/** Returns the element names in a folder of the active project. */
export async function namesInProjectFolder(folder: string): Promise<string[]> {
  const { active } = await window.tarnForge.projects.state()
  return active?.folders.find(({ path }) => path === folder)?.elements.map(({ name }) => name) ?? []
}

export async function deleteProjectAndCloseWorkspace(project: string): Promise<void> {
  await window.tarnForge.projects.remove(`${project}/${project}.rnrproj`)
  await window.tarnForge.workspace.clear()
}
