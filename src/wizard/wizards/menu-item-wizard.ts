/*
 * Collects what is needed to create a menu item for a form, class or report and to place it in a
 * menu. The kind is asked first because TARGETS derives from it the type of the new item, the type
 * of object it opens and the wording of the labels. The object then supplies the item's default
 * name, and the last step is shared placement code that works on the same context.
 */
import { MENU_ITEM_KINDS, MENU_ITEM_OBJECT_TYPE } from '@tarn-forge/scaffolding/builders/menu-item-tree'
import { basicsContext, basicsStep } from '../kit/basics-step'
import { setDefaultName } from '../kit/defaults'
import { validateExistingName } from '../kit/validation'
import { prefillParam, unlessBlank, type WizardDefinition } from '../kit/wizard-definition'
import {
  appendDependentFields,
  bind,
  nameField,
  optionalLabelField,
  readOnlyField,
  selectField,
  wizardNote,
} from '../kit/wizard-fields'
import { type MenuPlacementContext, menuPlacementRequest, menuPlacementStep } from './menu-placement-step'

type MenuItemKind = (typeof MENU_ITEM_KINDS)[number]

interface MenuItemContext extends MenuPlacementContext {
  kind: MenuItemKind
  object: string
  label: string
}

/**
 * Typed by kind, so a kind added to MENU_ITEM_KINDS doesn't compile until it has an entry. An
 * 'action', for instance, is created as AxMenuItemAction and its object is looked for among
 * AxClass elements.
 */
const TARGETS: Record<MenuItemKind, { itemType: string; axType: string; word: string }> = {
  display: { itemType: 'AxMenuItemDisplay', axType: 'AxForm', word: 'Form' },
  action: { itemType: 'AxMenuItemAction', axType: 'AxClass', word: 'Class' },
  output: { itemType: 'AxMenuItemOutput', axType: 'AxReport', word: 'SSRS report' },
}

export const menuItemWizard: WizardDefinition<MenuItemContext> = {
  makeContext: (prefill) => ({
    ...basicsContext(prefill),
    kind: toKind(prefillParam(prefill, 'kind')),
    object: '',
    label: '',
    placementMode: 'existing',
    menu: '',
    submenuPath: '',
    menuName: '',
    menuLabel: '',
  }),
  steps: [
    {
      id: 'kind',
      title: 'Item kind',
      render: (container, context) =>
        appendDependentFields(container, (redraw) => kindFields(context, redraw)),
      validate: ({ kind, object }) => validateExistingName(object, 'object', `${TARGETS[kind].word} name`),
      references: ({ kind, object }) => [
        {
          fieldId: 'object',
          name: object,
          types: [TARGETS[kind].axType],
          uncheckedWarning: 'Index unavailable — the object name was not checked.',
        },
      ],
    },
    {
      ...basicsStep<MenuItemContext>('Menu item', ({ kind }) => TARGETS[kind].itemType, {
        extraFields: (context) => [optionalLabelField(context)],
      }),
      // Stands after the spread, so it would replace an onEnter returned by basicsStep. The
      // default is set on entry because the object is known only once the kind step is done.
      onEnter: (context) => setDefaultName(context, 'name', context.object),
    },
    {
      id: 'properties',
      title: 'Properties',
      render: (container, { kind, object }) =>
        container.append(
          readOnlyField('objectType', 'Object type (fixed from the kind)', MENU_ITEM_OBJECT_TYPE[kind]),
          readOnlyField('object', 'Object (fixed from step 1)', object),
          readOnlyField('disabledResource', 'Disabled resource', '0'),
          readOnlyField('normalResource', 'Normal resource', '0'),
        ),
    },
    menuPlacementStep,
  ],
  buildParams: (context) => ({
    kind: context.kind,
    name: context.name,
    object: context.object,
    objectType: MENU_ITEM_OBJECT_TYPE[context.kind],
    label: unlessBlank(context.label),
    placement: menuPlacementRequest(context),
  }),
}

/**
 * Matches exactly and falls back to 'display' for missing or unknown text, so 'Action' with a
 * capital also ends up as 'display'.
 */
function toKind(text: string | undefined): MenuItemKind {
  return MENU_ITEM_KINDS.find((kind) => kind === text) ?? 'display'
}

function kindFields(context: MenuItemContext, redraw: () => void): HTMLElement[] {
  const { axType, word } = TARGETS[context.kind]
  // Replaces the setter from bind so that the select's plain string is narrowed to a kind first.
  // The redraw is needed because the name field's label and suggestions depend on the kind; an
  // object already typed is kept.
  const chooseKind = (kind: string) => {
    context.kind = toKind(kind)
    redraw()
  }
  return [
    selectField({ ...bind(context, 'kind'), set: chooseKind }, 'Menu item kind', MENU_ITEM_KINDS),
    nameField(bind(context, 'object'), `${word} name`, `Pick or type a ${word.toLowerCase()} name`, () => ({
      types: [axType],
    })),
    wizardNote(
      'Display → form, Action → class, Output → SSRS report. The list comes from the metadata index; free text is allowed (the index may be stale).',
    ),
  ]
}
