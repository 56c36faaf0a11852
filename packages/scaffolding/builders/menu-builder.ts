/*
 * Creates menu items and puts references to them into menus. `buildMenuItem` returns new files:
 * the item, and a menu holding it if the placement mode is "new". For the mode "existing" it only
 * checks that a menu is named; the caller has to pass that menu's text to `mergeMenuItemIntoMenu`,
 * which returns the changed text. Both ways take the entry from `menuItemReferenceNode`, so a
 * reference has the same shape in a new menu and in an existing one.
 */
import { sameName } from '@tarn-forge/common/model-rules'
import { isRecord } from '@tarn-forge/common/type-guards'
import { nodesOf, readMetadata } from '@tarn-forge/xml-metadata/metadata-record'
import { isNode, textOf, type XmlNode } from '@tarn-forge/xml-metadata/object-tree'
import { typeOf } from '@tarn-forge/xml-metadata/write-xml'
import { writeAxMenu } from '@tarn-forge/xml-metadata/writers'
import type { GeneratedFile } from '../generators'
import { elementFile, elementModel, type ResolvedTypes } from './builder'
import {
  buildMenuItemModel,
  MENU_ITEM_KINDS,
  MENU_ITEM_OBJECT_TYPE,
  MENU_ITEM_REFERENCE_TYPE,
  MENU_NAMESPACE,
  type MenuItemKind,
} from './menu-item-tree'
import { assertKnownObjectParams, assertKnownParams } from './param-checks'
import { fail, numberOrText, oneOf, type Params, requiredText, usableText } from './params'

const BUILDER = 'menuBuilder'
const MENU_ITEM_PARAM_KEYS = [
  'name',
  'object',
  'kind',
  'objectType',
  'label',
  'disabledResource',
  'normalResource',
  'placement',
]
const MENU_PLACEMENT_KEYS = ['mode', 'menu', 'submenuPath', 'menuName', 'menuLabel']
const ITEM_ENTRY = 'AxMenuElementMenuItem'
const SUBMENU_ENTRY = 'AxMenuElementSubMenu'

/** Returns the item, and its menu if that is new. For an existing menu, see `mergeMenuItemIntoMenu`. */
export function buildMenuItem(params: Params, types: ResolvedTypes): GeneratedFile[] {
  assertKnownParams(BUILDER, 'params', params, MENU_ITEM_PARAM_KEYS)
  assertKnownObjectParams(BUILDER, 'params.placement', params.placement, MENU_PLACEMENT_KEYS)
  const name = requiredText(BUILDER, params, 'name')
  const object = requiredText(BUILDER, params, 'object')
  const kind =
    oneOf(MENU_ITEM_KINDS, params.kind) ??
    fail(BUILDER, `params.kind must be one of ${MENU_ITEM_KINDS.join(', ')}`)
  // Without a placement record the item is returned alone.
  const menus = isRecord(params.placement)
    ? buildNewMenu(params.placement, menuItemReferenceNode(name, kind))
    : []

  const objectType = usableText(params.objectType)
  const fixedType = MENU_ITEM_OBJECT_TYPE[kind]
  // `objectType` can confirm the kind's type but not change it: the kind "action" accepts "Class"
  // and throws for "Form". The comparison is exact.
  if (objectType && objectType !== fixedType) {
    fail(
      BUILDER,
      `objectType "${objectType}" contradicts the fixed mapping for kind "${kind}" (${fixedType})`,
    )
  }
  // Resources may be numbers or texts: 12 becomes "12", and a blank or missing one becomes "0".
  const item = buildMenuItemModel(kind, name, {
    DisabledResource: numberOrText(params.disabledResource) ?? '0',
    Label: usableText(params.label),
    NormalResource: numberOrText(params.normalResource) ?? '0',
    Object: object,
    // Without its design, the platform can't open the report.
    ReportDesign: kind === 'output' ? types.reportDesign(object) : undefined,
  })
  return [elementFile(item), ...menus]
}

/** Returns the menu's text with one more entry. `submenuPath` has names separated by "/", which must all exist. */
export function mergeMenuItemIntoMenu(
  menuText: string,
  itemName: string,
  submenuPath = '',
  kind: MenuItemKind = 'display',
): string {
  if (!itemName.trim()) fail(BUILDER, 'itemName is required')
  const menu = readMetadata(menuText)
  // `root` is part of the tree that `menu` holds. The edit below changes that tree in place, and
  // `writeAxMenu(menu)` writes it out.
  const root = menu.raw?.AxMenu
  if (menu.type !== 'AxMenu' || !isNode(root)) {
    fail(BUILDER, `merge target is not an AxMenu document (read as "${menu.type}") — refusing to edit it`)
  }

  // Blank parts are dropped, so "/Cars/ Trips/" gives "Cars" and "Trips", and an empty path leaves
  // the menu's top level as the target.
  const submenus = submenuPath
    .split('/')
    .map((name) => name.trim())
    .filter(Boolean)
  let target = root
  // Each name is looked up only among the direct entries of the submenu found before it, and must
  // match exactly.
  for (const submenu of submenus) {
    target =
      entriesOfType(target, SUBMENU_ENTRY).find(({ Name }) => textOf(Name) === submenu) ??
      fail(
        BUILDER,
        `submenu "${submenu}" not found on path "${submenuPath}" in menu "${menu.name}" — refusing to create structure implicitly`,
      )
  }
  // Only the target level is searched, so the same item may also stand elsewhere in the menu. The
  // kind isn't compared: a display entry blocks an action entry of the same name.
  if (
    entriesOfType(target, ITEM_ENTRY).some(({ MenuItemName }) => sameName(textOf(MenuItemName), itemName))
  ) {
    const place = submenus.length > 0 ? ` (submenu "${submenus.join('/')}")` : ''
    fail(
      BUILDER,
      `menu item "${itemName}" is already present in menu "${menu.name}"${place} — nothing to attach`,
    )
  }

  const elements = isNode(target.Elements) ? target.Elements : {}
  // `AxMenuElement` may be absent, a single node or a list. Wrapping and flattening turns these
  // into no entries, one entry or the same entries.
  const entries = [elements.AxMenuElement ?? []].flat()
  // The new entry goes last, and the spread keeps whatever else `Elements` holds.
  target.Elements = { ...elements, AxMenuElement: [...entries, menuItemReferenceNode(itemName, kind)] }
  return writeAxMenu(menu)
}

function buildNewMenu({ mode, menu, menuName, menuLabel }: Params, entry: XmlNode): GeneratedFile[] {
  // No file is returned here, because the existing menu's text isn't available to this builder.
  if (mode === 'existing') {
    if (!usableText(menu)) fail(BUILDER, 'placement mode "existing" requires params.placement.menu')
    return []
  }
  if (mode !== 'new') fail(BUILDER, 'params.placement.mode must be "existing" or "new"')
  const name =
    usableText(menuName) ?? fail(BUILDER, 'placement mode "new" requires params.placement.menuName')
  const children = {
    '@_xmlns': MENU_NAMESPACE,
    Label: usableText(menuLabel),
    Elements: { AxMenuElement: entry },
  }
  return [elementFile(elementModel('AxMenu', name, children))]
}

/**
 * The empty `xmlns` takes the entry out of the namespace that the menu's root declares.
 * `MenuItemType` is set only for the kinds "action" and "output".
 */
function menuItemReferenceNode(name: string, kind: MenuItemKind): XmlNode {
  return {
    '@_xmlns': '',
    '@_i:type': ITEM_ENTRY,
    Name: name,
    MenuItemName: name,
    MenuItemType: kind === 'display' ? undefined : MENU_ITEM_REFERENCE_TYPE[kind],
  }
}

/**
 * Items and submenus share the tag `AxMenuElement`, so only their type tells them apart.
 */
function entriesOfType(menu: XmlNode, type: string): XmlNode[] {
  return nodesOf(menu.Elements, 'AxMenuElement').filter((entry) => typeOf(entry) === type)
}
