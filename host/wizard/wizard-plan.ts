/*
 * Turns a wizard request into the file texts and paths that a commit would write, and throws when
 * a check fails. The request's shape is checked first, then the target model and module are
 * settled, the builder generates its files, and each file gets a path below the metadata root.
 * Only then are the files compared with one another and checked as changes. The menu wizard can
 * also plan new text for an existing menu, which is merged in memory like the rest.
 */
import { join } from 'node:path'
import { sameName } from '@tarn-forge/common/model-rules'
import { isNonEmptyString, isRecord } from '@tarn-forge/common/type-guards'
import { validateName } from '@tarn-forge/common/validate-name'
import { isWizardId, WIZARDS } from '@tarn-forge/common/wizards'
import { shareNames } from '@tarn-forge/common/xpp-names'
import type { GeneratedFile } from '@tarn-forge/scaffolding'
import { MENU_ITEM_KINDS } from '@tarn-forge/scaffolding/builders/menu-item-tree'
import { oneOf, type Params, usableText } from '@tarn-forge/scaffolding/builders/params'
import { BUILDERS } from '@tarn-forge/scaffolding/builders/registry'
import type { OmitPrebuilt } from '../build/prebuilt-packages'
import type { MetadataAccess } from '../designer/related-elements'
import { readTextFileVerbatim } from '../disk/text-file'
import { findModelFolder, withModelLineEnds } from '../models/destination'
import type { CheckChange } from '../scaffold/check-change'
import type { ExtensionPlacementRequest, ExtensionPlacementResult } from '../scaffold/scaffold-precondition'
import type { FindNamesake } from '../scaffold/taken-names'
import type { GeneratedFilePreview, WizardFile, WizardGenerateRequest } from './channels'
import { findCustomMenuFile, locate, writableModelGate } from './model-folders'
import { attempt, RefusalError, refuseUnless } from './refusal'
import { buildWithTypes } from './resolve-types'

export interface PlanDeps extends MetadataAccess {
  findNamesake: FindNamesake
  checkChange: CheckChange
  /** Rejects if an element can't name another one, which is about to be created. Both are given by their path. */
  checkCanName(relPath: string, other: string): Promise<void>
  omitPrebuilt: OmitPrebuilt
  /**
   * Asked only for requests whose `params.placement` is "extension"; its model and module then
   * replace the requested ones.
   */
  resolvePlacement(request: ExtensionPlacementRequest): Promise<ExtensionPlacementResult>
}

/**
 * A file that already exists doesn't make planning fail: a preview can show the conflict, while a
 * commit refuses it.
 */
export interface WizardPlan {
  files: (GeneratedFilePreview & WizardFile)[]
  /** The `relPath` of each planned file that exists, in any letter case. */
  existing: string[]
  /** The existing menu that gets an entry, with its new text. */
  menuAttach?: WizardFile & { oldXml: string; xml: string }
}

/** Decides everything that a commit would write, without writing. Throws a `Refusal` for a request it can't serve. */
export async function planWizard(value: unknown, deps: PlanDeps): Promise<WizardPlan> {
  // Read once before the first await, so that the paths planned here all lie below the same
  // folder.
  const root = deps.getAotRoot()
  const request = readRequest(value)
  const { wizardId, params } = request
  if (!isWizardId(wizardId)) {
    const known = Object.keys(WIZARDS).join(', ')
    throw new RefusalError(`unknown wizardId "${wizardId}" — registered builders: ${known}`)
  }
  if (!root) throw new RefusalError('there is no metadata folder to write into')

  // The gate below must see the model that is finally written to, which for an extension can
  // differ from the requested one.
  const { model, module } = params.placement === 'extension' ? await placeExtension(request, deps) : request
  if (!(await writableModelGate(root, model, module))) throw new RefusalError(microsoftModelMessage(model))

  const subject = `builder for wizard "${wizardId}"`
  // The type lookup gets the module's name under the key `model`.
  const generated = await buildWithTypes({ ...deps, model: module }, (types) =>
    attempt(`${subject} failed`, () => BUILDERS[wizardId](params, types)),
  )
  // The files are placed in parallel, but `Promise.all` keeps the builder's order, on which the
  // menu step below relies.
  const placed = await Promise.all(
    generated.map(async (file) => {
      const axFolder = axFolderOf(file)
      if (!axFolder) {
        throw new RefusalError(
          `${subject} produced ${file.fileName} with an unrecognized root tag (expected <Ax*>)`,
        )
      }
      return { ...file, axFolder, ...(await placeFile(root, [model, module, axFolder], file.fileName)) }
    }),
  )
  // Only a failure of this lookup matters here; the folder that it finds isn't used.
  await refuseUnless(() => findModelFolder(root, model, module, deps.omitPrebuilt))
  const plan: WizardPlan = { files: [], existing: [] }
  // One file after another, so that each is compared with those already accepted. `exists` is
  // taken out here and doesn't end up in the planned file.
  for (const { relPath, exists, ...file } of placed) {
    // "Foo.xml" and "foo.xml" would be one file on a disk that ignores letter case.
    if (plan.files.some((other) => other.relPath.toLowerCase() === relPath.toLowerCase())) {
      throw new RefusalError(`${subject} produced ${relPath} twice`)
    }
    // Files in different folders pass the path check above, but their elements can still clash by
    // name.
    const namesake = plan.files.find(
      (other) => sameName(nameOf(other), nameOf(file)) && shareNames(other.axFolder, file.axFolder),
    )
    if (namesake) {
      throw new RefusalError(
        `refused: the new ${namesake.axFolder} "${nameOf(namesake)}" and the new ${file.axFolder} can't have the same name`,
      )
    }
    // Converted before the check below, so that the checked text is the one that is previewed and
    // written.
    const xml = await withModelLineEnds(root, relPath, file.xml)
    plan.files.push({ ...file, xml, relPath, fullPath: join(root, relPath) })
    // The check below is for new files, as `current: null` says, so a file that exists is only
    // recorded.
    if (exists) {
      plan.existing.push(relPath)
      continue
    }
    await refuseUnless(() => deps.checkChange({ relPath, current: null, proposed: xml }))
  }
  if (wizardId === 'menu') {
    const menuAttach = await planMenuMerge(deps.runTextTask, root, params)
    // The first generated file is taken as the item that the menu's new entry names.
    const [item] = plan.files
    if (menuAttach && item) await refuseUnless(() => deps.checkCanName(menuAttach.relPath, item.relPath))
    plan.menuAttach = menuAttach
  }
  return plan
}

/**
 * Copies just the four known fields, so anything else in the request is dropped. The content of
 * `params` isn't checked here; that is left to the later steps.
 */
function readRequest(request: unknown): WizardGenerateRequest {
  if (!isRecord(request)) throw new RefusalError('request must be an object')
  const text = (key: string) => {
    const value = request[key]
    if (!isNonEmptyString(value)) throw new RefusalError(`request.${key} must be a non-empty string`)
    return value
  }
  const target = { wizardId: text('wizardId'), model: text('model'), module: text('module') }
  if (!isRecord(request.params)) throw new RefusalError('request.params must be an object')
  return { ...target, params: request.params }
}

/**
 * Resolution can fail in two ways, by rejecting or by returning a result with a reason, and both
 * end as a refusal.
 */
async function placeExtension(
  { model, module, params: { targetName } }: WizardGenerateRequest,
  deps: PlanDeps,
) {
  if (!isNonEmptyString(targetName))
    throw new RefusalError('extension-kind requests require params.targetName')
  const placement = await attempt('placement resolution failed', () =>
    deps.resolvePlacement({ requestedModel: model, requestedModule: module, targetName }),
  )
  if (!placement.ok) throw new RefusalError(placement.reason)
  return placement
}

export function microsoftModelMessage(model: string): string {
  return `refused: model "${model}" is a Microsoft model — wizards write into custom/active models only`
}

function nameOf({ fileName }: GeneratedFile): string {
  return fileName.replace(/\.xml$/, '')
}

/** An element's folder is named after its root tag. */
function axFolderOf({ xml }: GeneratedFile): string | undefined {
  // Skips white space and an XML declaration, which may span lines. A text that starts with `<?xml
  // version="1.0"?>` and then `<AxClass` gives "AxClass"; `<Axis>` gives undefined, because a
  // capital letter must follow "Ax".
  return /^\s*(?:<\?xml.*?\?>\s*)?<(Ax[A-Z][A-Za-z0-9]*)/s.exec(xml)?.[1]
}

/** Existing folders keep their letter case, so that a case-sensitive disk doesn't get a second one beside them. */
async function placeFile(root: string, folders: string[], fileName: string) {
  // The folder names can come straight from the request, so all of them are checked before
  // `locate` gets them.
  for (const name of [...folders, fileName]) {
    const problem = validateName(name)
    if (!problem) continue
    // A rejected ".." or "a/b" is reported as leaving the root, any other rejected name as not
    // valid.
    const effect = /^\.\.?$|[/\\:]/.test(name) ? 'leaves the metadata root' : 'is not valid'
    throw new RefusalError(`refused: the path of ${fileName} ${effect} ("${name}": ${problem})`)
  }
  const { names, exists } = await locate(root, [...folders, fileName])
  // The last name is replaced by the generated one: folders found as "Fleet/Fleet/axclass" and a
  // new "Foo.xml" give "Fleet/Fleet/axclass/Foo.xml", even if the disk has "foo.xml".
  return { relPath: join(...names.slice(0, -1), fileName), exists }
}

/** The builder has already checked the parameters. */
async function planMenuMerge(
  runTextTask: PlanDeps['runTextTask'],
  root: string,
  { name, kind, placement }: Params,
): Promise<WizardPlan['menuAttach']> {
  // In any other mode there is no menu to change, and the plan's `menuAttach` stays undefined.
  if (!isRecord(placement) || placement.mode !== 'existing') return undefined
  const menu = await findCustomMenuFile(root, String(placement.menu))
  if (!menu) {
    throw new RefusalError(
      `menu placement: no AxMenu "${placement.menu}" found in a custom (non-Microsoft) model — ` +
        'Microsoft menus are never edited (layering law). Nothing was written.',
    )
  }
  return attempt('menu placement merge refused', async () => {
    // Kept exactly as read, because the commit hands it over as the text that the update starts
    // from.
    const oldXml = await readTextFileVerbatim(menu.fullPath)
    const submenuPath = usableText(placement.submenuPath)
    const itemKind = oneOf(MENU_ITEM_KINDS, kind)
    const xml = await runTextTask('mergeMenuItem', oldXml, String(name), submenuPath, itemKind)
    return { ...menu, oldXml, xml }
  })
}
