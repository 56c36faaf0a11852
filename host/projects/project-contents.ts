// The element references and logical folders of a project.
import { type IpcResult, messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { sameName } from '@tarn-forge/common/model-rules'
import { elementRefKey, normalizeFolder, type ProjectElementRef } from '@tarn-forge/common/project-rules'
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import type {
  ElementAddRequest,
  ElementAddResult,
  ElementBatchAddRequest,
  ElementBatchAddResult,
  ElementToAdd,
} from './channels'
import { editProject, type ProjectEdit } from './edit-project'
import type { ProjectServiceDeps } from './project-deps'
import { NO_WORKSPACE } from './project-paths'

/**
 * The outcome of a request that would change nothing. It counts as success, and the project file
 * isn't written.
 */
const ALREADY = { ok: true, already: true } as const

export async function addElement(
  deps: ProjectServiceDeps,
  { relPath, ...element }: ElementAddRequest,
): Promise<ElementAddResult> {
  // One element gives exactly one outcome, which the `!` below relies on.
  const [outcome] = await addEach(deps, relPath, [element])
  return outcome!
}

/** Reports refusals per element, including those that concern the whole project. */
export async function addElements(
  deps: ProjectServiceDeps,
  { relPath, elements }: ElementBatchAddRequest,
): Promise<ElementBatchAddResult> {
  // Refused here because outcomes are per element: with none, even a refusal of the whole project
  // would have nowhere to appear.
  if (elements.length === 0) return refuse('addElements needs at least one element')
  const outcomes = await addEach(deps, relPath, elements)
  // Outcomes are in the order of the elements, so the index leads back to the name.
  const failed = outcomes.flatMap((outcome, index) =>
    outcome.ok ? [] : [{ name: elements[index]!.name, reason: outcome.reason ?? '' }],
  )
  const already = outcomes.filter((outcome) => outcome.ok && outcome.already).length
  // Of five elements with one already present and two refused, two were added. A repetition within
  // the batch counts as already present.
  return { ok: true, added: elements.length - already - failed.length, already, failed }
}

/** Removes only the reference: the element's file and the startup object are unchanged. */
export function removeElement(
  deps: ProjectServiceDeps,
  relPath: string,
  name: string,
  axType: string,
): Promise<IpcResult> {
  return editProject<unknown>(deps, relPath, async ({ data, save }) => {
    const key = elementRefKey({ axType, name })
    // Drops every reference with this key, so duplicates in the file go together.
    const elements = data.elements.filter((ref) => elementRefKey(ref) !== key)
    if (elements.length === data.elements.length) return ALREADY
    await save('element-remove', { elements })
    return { ok: true }
  })
}

/** An empty `to` deletes the folder: its references and subfolders move to the project root. */
export function renameFolder(
  deps: ProjectServiceDeps,
  relPath: string,
  from: string,
  to: string,
): Promise<IpcResult> {
  return editProject<unknown>(deps, relPath, async ({ data, save }) => {
    const source = normalizeFolder(from)
    // Refuses an invalid path and also an empty one, because the project root can't be renamed.
    if (!source) return invalidFolder(from)
    const target = normalizeFolder(to)
    // Only undefined is invalid here; an empty target is the root.
    if (target === undefined) return invalidFolder(to)
    // The added backslashes make the prefix end at a folder boundary: `Sales` matches `Sales` and
    // `Sales\Old`, but not `SalesOld`.
    const isMoved = ({ folder }: ProjectElementRef) => `${folder}\\`.startsWith(`${source}\\`)
    if (source === target || !data.elements.some(isMoved)) return ALREADY

    const elements = data.elements.map((ref) => {
      if (!isMoved(ref)) return ref
      // Skips the source and its backslash. Renaming `Sales` to `Orders` turns `Sales\Old` into
      // `Orders\Old`, and deleting it leaves `Old`. For a reference directly in `Sales` the
      // remainder is empty, and the filter keeps a stray backslash out.
      const remainder = ref.folder.slice(source.length + 1)
      return { ...ref, folder: [target, remainder].filter(Boolean).join('\\') }
    })
    await save(target ? 'folder-rename' : 'folder-delete', { elements })
    return { ok: true }
  })
}

/** Returns one outcome per element. However many there are, it takes one index lookup and one write. */
async function addEach(
  deps: ProjectServiceDeps,
  requestedPath: string | undefined,
  elements: ElementToAdd[],
): Promise<ElementAddResult[]> {
  // Repeats one refusal for each element, so callers can still match outcomes by index.
  const refuseAll = (refusal: ElementAddResult) => elements.map(() => refusal)
  if (deps.workspaceRoot() === null) return refuseAll(refuse(NO_WORKSPACE))
  const relPath = requestedPath ?? deps.getActiveProjectSetting()
  if (!relPath) return refuseAll(refuse('no active project — create or select one in the Projects view'))

  const result = await editProject<{ outcomes: ElementAddResult[] }>(deps, relPath, async (project) => {
    if (!project.data.model.trim())
      return refuse(
        `project "${project.name}" has no XppModel property — set its model before adding elements`,
      )
    // An empty type is sent as undefined, so that it isn't taken for the name of a type.
    const queries = elements.map(({ name, axType }) => ({ name: name.trim(), type: axType || undefined }))
    // Asks for each element twice in one request: first within the project's model, then in any
    // model. The first half matters when several models have an element of the same name.
    const rows = await deps.lookupElements([
      ...queries.map((query) => ({ ...query, model: project.data.model })),
      // An element of another model is refused by the name of that model.
      ...queries,
    ])
    // The rows hold both halves in sequence. With three elements, the second one has its row at
    // index 1, or else at index 4.
    const candidates = elements.map((element, index) =>
      toReference(element, rows[index] ?? rows[index + elements.length], project),
    )
    return { ok: true, outcomes: await appendReferences(project, candidates) }
  })
  // A refusal by `editProject` or by the check of the model concerns the whole project.
  return result.ok ? result.outcomes : refuseAll(result)
}

type Candidate = IpcResult<{ ref: ProjectElementRef }, 'not-indexed'>

/**
 * Checks one element without changing the project, so a refused one doesn't stop the others.
 */
function toReference(
  element: ElementToAdd,
  row: IndexElementRow | null | undefined,
  project: ProjectEdit,
): Candidate {
  const name = element.name.trim()
  if (!name) return refuse('element name must be non-empty')
  if (!row)
    return refuse(
      `cannot add "${name}": it is not in the metadata index${project.graph.ready ? '' : ' (index not ready)'} — ` +
        'element models must be verifiable',
      'not-indexed',
    )
  // Reached with another model's row only if the lookup within the project's model found nothing.
  if (!sameName(row.model, project.data.model))
    return refuse(
      `"${name}" belongs to model "${row.model}", but project "${project.name}" is bound to model ` +
        `"${project.data.model}" — a project contains elements from exactly one model; ` +
        `use a project bound to "${row.model}" instead`,
    )
  const requestedFolder = element.folder ?? ''
  const folder = normalizeFolder(requestedFolder)
  if (folder === undefined) return invalidFolder(requestedFolder)
  // Name and type are taken from the index, not the request, which gives the reference the indexed
  // spelling and fills in a type that wasn't given.
  return { ok: true, ref: { name: row.name, axType: row.type, folder } }
}

/**
 * Saves all new references at once, then works out what became of each candidate.
 */
async function appendReferences(
  { data, save }: ProjectEdit,
  candidates: Candidate[],
): Promise<ElementAddResult[]> {
  const existing = new Set(data.elements.map(elementRefKey))
  // Maps each key to the first candidate that has it. A later one with the same key is ignored,
  // including its folder.
  const added = new Map<string, ProjectElementRef>()
  for (const candidate of candidates) {
    if (!candidate.ok) continue
    const key = elementRefKey(candidate.ref)
    if (!existing.has(key) && !added.has(key)) added.set(key, candidate.ref)
  }

  // Kept instead of thrown, so that a failed write affects only the elements it was meant to add.
  // Refused and already present ones keep their own outcomes.
  let writeFailure: IpcResult | undefined
  try {
    if (added.size > 0) await save('element-add', { elements: [...data.elements, ...added.values()] })
  } catch (error) {
    writeFailure = refuse(messageOf(error))
  }
  return candidates.map((candidate) => {
    if (!candidate.ok) return candidate
    const first = added.get(elementRefKey(candidate.ref))
    if (!first) return ALREADY
    // Compares by identity to tell the candidate that was added from its repetitions. For the same
    // element twice, the first is `ok` and the second already present. If the write failed, both
    // report that, since neither is in the project.
    return writeFailure ?? (first === candidate.ref ? { ok: true } : ALREADY)
  })
}

function invalidFolder(folder: string) {
  return refuse(`invalid project folder "${folder}"`)
}
