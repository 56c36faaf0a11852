/*
 * Lets a menu item be attached to an existing menu or to a new one, with the mode deciding the
 * fields, the checks and the shape of the request. The list of menus is kept in the context, where
 * the suggestions wait for it and the validators read whatever has arrived so far. A list that is
 * loading or unavailable therefore doesn't cause an error by itself.
 */
import { IDENTIFIER, sameName } from '@tarn-forge/common/model-rules'
import { withNameEnd } from '@tarn-forge/common/xpp-names'
import { setDefaultName } from '../kit/defaults'
import { errorIf, validateExistingName, validateXppIdentifier, warningIf } from '../kit/validation'
import { type BasicsContext, unlessBlank, type WizardStep } from '../kit/wizard-definition'
import {
  appendDependentFields,
  bind,
  LABEL_PLACEHOLDER,
  selectField,
  suggestingField,
  textField,
  trimmed,
  wizardNote,
} from '../kit/wizard-fields'
import { type IndexedMenu, type IndexLookup, lookUpMenus, toSuggestions } from './indexed-names'

export interface MenuPlacementContext extends BasicsContext {
  /** "existing" or "new". */
  placementMode: string
  menu: string
  submenuPath: string
  menuName: string
  menuLabel: string
  /** Requested when the step is first shown. */
  menus?: IndexLookup<IndexedMenu>
}

export const menuPlacementStep: WizardStep<MenuPlacementContext> = {
  id: 'placement',
  title: 'Placement',
  render: (container, context) =>
    appendDependentFields(container, (redraw) => [
      selectField(bind(context, 'placementMode', redraw), 'Attach the menu item to', ['existing', 'new']),
      ...(context.placementMode === 'new' ? newMenuFields(context) : existingMenuFields(context)),
      wizardNote(
        'Placement targets are restricted to menus in custom (non-Microsoft) models — editing a Microsoft menu is a layering violation, so those menus are excluded from the picker.',
      ),
    ]),
  validate: (context) =>
    context.placementMode === 'new'
      ? validateNewMenu(context)
      : [
          ...validateExistingName(context.menu, 'menu', 'Menu name'),
          ...validateSubmenuPath(context.submenuPath),
          ...checkMenuInIndex(context),
        ],
}

export function menuPlacementRequest({
  placementMode: mode,
  menu,
  submenuPath,
  menuName,
  menuLabel,
}: MenuPlacementContext) {
  // Fields of the mode that wasn't chosen are left out, even if they were filled in earlier.
  return mode === 'new'
    ? { mode, menuName, menuLabel: unlessBlank(menuLabel) }
    : { mode, menu, submenuPath: unlessBlank(submenuPath) }
}

function existingMenuFields(context: MenuPlacementContext): HTMLElement[] {
  // The step is drawn again when the mode changes; keeping the lookup in the context avoids a new
  // request each time.
  context.menus ??= lookUpMenus()
  const customMenus = context.menus.loaded.then((menus) =>
    toSuggestions(menus.filter(({ microsoft }) => !microsoft)),
  )
  return [
    suggestingField(bind(context, 'menu'), 'Existing menu', 'Custom-model menu name', customMenus),
    textField(trimmed(bind(context, 'submenuPath')), 'Submenu path (optional)', 'Common/WorkItems'),
  ]
}

function newMenuFields(context: MenuPlacementContext): HTMLElement[] {
  // Has to run before the name field below is built, so that the field starts with the name
  // derived from the item's name.
  setDefaultName(context, 'menuName', withNameEnd(context.name, 'Menu'))
  return [
    textField(bind(context, 'menuName'), 'New menu name', 'PascalCase identifier'),
    textField(bind(context, 'menuLabel'), 'New menu label (optional)', LABEL_PLACEHOLDER),
    wizardNote('The new AxMenu is co-generated with the item reference already attached.'),
  ]
}

function validateNewMenu({ menuName, menus }: MenuPlacementContext) {
  const wanted = menuName.trim()
  // Entries that are undefined (loading) or null (unavailable) count as no match, so no warning
  // appears then.
  const exists = menus?.entries?.some(({ name }) => sameName(name, wanted)) ?? false
  return [
    ...validateXppIdentifier(menuName, 'menuName', 'New menu name'),
    ...warningIf(
      exists,
      'menuName',
      `A menu named "${wanted}" already exists — commit refuses existing files.`,
    ),
  ]
}

function validateSubmenuPath(path: string) {
  // A blank path gives no segments and passes. 'Common/ WorkItems' is checked as 'Common' and
  // 'WorkItems', while '/Common' and 'A//B' contain an empty segment and get a single error for
  // the whole path.
  const segments = path ? path.split('/').map((segment) => segment.trim()) : []
  if (segments.includes(''))
    return errorIf(true, 'submenuPath', 'Submenu path segments must be non-empty (e.g. Common/WorkItems).')
  return segments.flatMap((segment, index) =>
    errorIf(
      !IDENTIFIER.test(segment),
      `submenuPath.${index}`,
      `Submenu "${segment}" must be a plain element name (letters/digits/underscore, letter first).`,
    ),
  )
}

function checkMenuInIndex(context: MenuPlacementContext) {
  const menu = context.menu.trim()
  const entries = context.menus?.entries
  // A blank menu is left to validateExistingName. Undefined entries mean the list is still
  // loading, which isn't reported, unlike null.
  if (!menu || entries === undefined) return []
  if (entries === null) return warningIf(true, 'menu', 'Index unavailable — the menu was not checked.')
  const matches = entries.filter(({ name }) => sameName(name, menu))
  if (matches.length === 0)
    return warningIf(
      true,
      'menu',
      `"${menu}" was not found in the index — it may be stale, or the menu is new.`,
    )
  // Menus in several models can share a name, so all matches are looked at. One Microsoft match is
  // enough: matches in 'ApplicationSuite' (Microsoft) and 'MyModel' (custom) give the text
  // 'ApplicationSuite', which is non-empty and so leads to the error.
  const microsoftModels = matches.flatMap(({ microsoft, model }) => (microsoft ? model : [])).join(', ')
  if (microsoftModels)
    return errorIf(
      true,
      'menu',
      `"${menu}" lives in a Microsoft model (${microsoftModels}) — editing it is a layering violation. Pick a menu from a custom model or create a new one.`,
    )
  // Reached only when all matches are in custom models. One of them in the item's own model is
  // enough to drop the warning.
  return warningIf(
    !matches.some(({ model }) => model === context.model),
    'menu',
    `"${menu}" is not in model ${context.model} — the attach edits that menu's file in its own model.`,
  )
}
