/*
 * Builds the context menu of a project element and carries out its changing actions: startup
 * object, rename, delete and removal of the reference. The rows are chosen from the element's
 * file, its model and the active environment, so building them is asynchronous. Rename and delete
 * share one request object and one description of the affected file, which their dialogs display.
 * Both turn a rejected call into an ordinary refusal, and their results pass through one reporter
 * that adds what was left unchanged to the message.
 */
import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { isMicrosoftModel } from '@tarn-forge/metadata-index/models'
import type { ContextBridge } from '../../host/bridge/channels'
import type {
  ActiveProjectDetail,
  ElementDeleteRequest,
  ElementOpResult,
  ProjectElementNode,
} from '../../host/projects/channels'
import { bridge } from '../bridge'
import { withNativeSeparators } from '../editor/file-uri'
import { typeLabel } from '../explorer/type-label'
import { copyText } from '../toast/copy-text'
import { showToast } from '../toast/toast'
import type { MenuRow } from '../widgets/context-menu'
import { confirmAction, promptText, SEPARATOR } from './overlays'
import { guardedBridgeCall, reportProjectResult } from './project-requests'
import type { ProjectsViewHost } from './projects-view-host'

const MAX_NAMED_PROJECTS = 3

/**
 * Spread over the edit rows, so that they stay visible but disabled, with the reason as tooltip.
 */
const UNAVAILABLE_UNDER_UDE = { enabled: false, tooltip: 'Not available in a UDE environment' }

/**
 * `onRenamed` is called with the new name only after the host has confirmed the rename, not when
 * the prompt is merely accepted.
 */
export async function elementMenuRows(
  host: ProjectsViewHost,
  context: ContextBridge,
  project: ActiveProjectDetail,
  element: ProjectElementNode,
  onRenamed: (newName: string) => void,
): Promise<MenuRow[]> {
  const { relPath, model, publisher } = project
  const { name, axType, filePath, startupEligible } = element
  // An element without a file keeps its file rows, but disabled, so the menu has the same layout
  // with and without one.
  const fileRow = (label: string, run: (filePath: string) => void): MenuRow =>
    filePath ? { label, run: () => run(filePath) } : { label, enabled: false }
  const startupRow = {
    label: 'Set as Startup Object',
    run: () => setStartupObject(context, relPath, element),
  }
  // A failed lookup counts as an environment of another kind, which leaves Rename and Delete
  // enabled.
  const environment = await bridge.env.active().catch(() => null)
  const availability = environment?.kind === 'ude' ? UNAVAILABLE_UNDER_UDE : {}
  const request = { relPath, model, name, axType }
  const target = changedFile(project, element)
  const editRows: MenuRow[] = [
    {
      label: 'Rename Element…',
      run: () => renameProjectElement(context, request, target, onRenamed),
      ...availability,
    },
    {
      label: 'Delete Element…',
      run: () => deleteProjectElement(context, request, target),
      ...availability,
    },
  ]
  return [
    fileRow('Open', host.openSource),
    fileRow('Open to the Side', host.openToSide),
    SEPARATOR,
    ...(startupEligible ? [startupRow] : []),
    { label: 'Reveal in AOT Explorer', run: () => host.revealInAotExplorer({ name, axType, model }) },
    fileRow('Reveal File in Explorer', revealElementFile),
    { label: 'Copy AOT Name', run: () => copyText(`${axType}/${name}`) },
    fileRow('Copy Path', copyText),
    SEPARATOR,
    ...(isMicrosoftModel(model, publisher) ? [] : editRows),
    {
      label: 'Remove from Project (reference only)',
      // Sends the project path, the name and the type, but no model: the reference goes, and the
      // element itself is kept.
      run: () =>
        reportProjectResult(
          context.projects.removeElement(relPath, name, axType),
          `${name} removed from the project`,
        ),
    },
  ]
}

async function setStartupObject(
  { projects }: ContextBridge,
  relPath: string,
  { name, axType }: ProjectElementNode,
) {
  // Any type other than a form or a class falls through to the menu item, so this relies on the
  // menu offering the action only for elements marked `startupEligible`.
  const startupObjectType = axType === 'AxForm' ? 'Form' : axType === 'AxClass' ? 'Class' : 'Output menu item'
  await reportProjectResult(
    projects.setProperties(relPath, { startupObjectType, startupObject: name }),
    `${name} is now the Startup Object`,
  )
}

async function revealElementFile(filePath: string) {
  const result = await guardedBridgeCall(
    bridge.projects.revealElement(filePath),
    'could not show the file in Explorer',
  )
  if (result && !result.ok) showToast(result.reason ?? 'reveal failed', 'error')
}

/** Names the file that a rename or deletion changes: models of several customers can have the same elements. */
function changedFile({ modelFolder, otherModelCopy }: ActiveProjectDetail, { filePath }: ProjectElementNode) {
  // Without a model folder or a file there is nothing to name, and the dialogs get an empty text.
  if (!modelFolder || !filePath) return ''
  // The first two segments are replaced by the model's folder: "a/b/c/d.xml" with the folder "M"
  // becomes "M/c/d.xml" before the separators are converted.
  const path = withNativeSeparators([modelFolder, ...filePath.split('/').slice(2)].join('/'))
  return otherModelCopy
    ? `${path}\nThis project has its own copy of the model and will not be changed.`
    : path
}

async function renameProjectElement(
  { projects }: ContextBridge,
  element: ElementDeleteRequest,
  target: string,
  onRenamed: (newName: string) => void,
) {
  const { name, axType } = element
  const title = `Rename ${typeLabel(axType).word} "${name}"`
  // An accepted prompt isn't proof of a rename, because an unchanged name is accepted too. This
  // flag records what the host answered.
  let isRenamed = false
  const accepted = await promptText(title, 'New element name', name, target, async (newName) => {
    // An empty or unchanged name sends no request and leaves the flag false, so `onRenamed` isn't
    // called.
    if (!newName || newName === name) return undefined
    const result = await projects.renameElement({ ...element, newName }).catch(refuseWithReason)
    // A refusal with a reason goes back to the prompt and not into a toast. One without a reason
    // continues to the common reporter.
    if (!result.ok && result.reason) return result.reason
    await reportElementOp(name, result, `${name} renamed to ${newName}`)
    isRenamed = result.ok
    return undefined
  })
  if (accepted && isRenamed) onRenamed(accepted)
}

async function deleteProjectElement(
  { projects }: ContextBridge,
  element: ElementDeleteRequest,
  target: string,
) {
  const { name, axType } = element
  const isConfirmed = await confirmAction(
    `Delete ${typeLabel(axType).word} "${name}"?`,
    'The element XML is moved to the Recycle Bin and the reference is removed from every project. ' +
      `Undo = recycle-bin restore + re-add.${target && `\n${target}`}`,
    'Delete',
  )
  if (!isConfirmed) return
  // No prompt is open at this point, so refusals and successes both go to the reporter.
  await reportElementOp(
    name,
    await projects.deleteElement(element).catch(refuseWithReason),
    `${name} deleted (recycle bin)`,
  )
}

/**
 * Gives a rejected call the shape of a refused one, so that callers have a single failure path.
 */
const refuseWithReason = (error: unknown) => refuse(messageOf(error))

/** The message also names the projects that still list the element, and what still uses the old name. */
async function reportElementOp(name: string, result: ElementOpResult, successText: string) {
  // A failed result is replaced by an empty object, which makes the lists empty and adds no
  // further sentences.
  const { oldNameUses, unchangedIn = [], unmerged = [], notWritten = [] } = result.ok ? result : {}
  // The sentences are joined at the end: renaming A to B with `unchangedIn` of p1 and p2 gives "A
  // renamed to B; Visual Studio still lists A in p1, p2".
  const texts = [successText]
  if (oldNameUses) texts.push(oldNameUses)
  if (unchangedIn.length > 0) texts.push(`Visual Studio still lists ${name} in ${projectNames(unchangedIn)}`)
  if (unmerged.length > 0)
    texts.push(`${name} is still listed in ${projectNames(unmerged)} because of merge conflicts`)
  if (notWritten.length > 0)
    texts.push(
      `${name} is still listed in ${projectNames(notWritten)}, which can't be written or has just changed`,
    )
  // The result is already known, but the reporter is handed a promise, so it is wrapped again.
  await reportProjectResult(Promise.resolve(result), texts.join('; '))
}

/**
 * Three files are listed by name; four become "4 projects", which keeps the toast short.
 */
const projectNames = (files: string[]) =>
  files.length > MAX_NAMED_PROJECTS ? `${files.length} projects` : files.join(', ')
