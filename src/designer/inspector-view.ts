import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { CanvasNode, PropertyValue } from '@tarn-forge/xml-metadata/designer/document'
import { OPAQUE_TYPE } from '@tarn-forge/xml-metadata/designer/form/form-nodes'
import type { InspectorRow } from '@tarn-forge/xml-metadata/designer/inspector'
import { bridge } from '../bridge'
import type { FocusClaim } from '../dom/focus-claim'
import { h } from '../dom/h'
import { keepFocusIn } from '../dom/keep-focus-in'
import type { TextField } from '../dom/text-field'
import type { EditorValue } from '../widgets/property-editors'
import { createPropertyGrid, type PropertyRow, type PropertySection } from '../widgets/property-grid'
import { extensionBadge, opaqueTypeOf } from './form-node-display'
import { nameSuggestions } from './name-suggestions'
import { asRefusal, type DesignerPanelSession } from './panel-session'

/** What the inspector shows, from top to bottom. */
interface Content {
  title?: string
  note?: string
  sections?: PropertySection[]
  xml?: string
}

/** The fields of the previous node disappear if the next one takes longer to load. */
const CLEAR_DELAY_MS = 150

/** Shows and edits the properties of one node, for every kind of session. */
export function createInspectorView(session: DesignerPanelSession) {
  const { sessionId } = session
  const title = h('b', { className: 'designer-inspector-text' })
  const note = h('p', { className: 'designer-inspector-text note' })
  const grid = createPropertyGrid('Properties')
  const xml = h('pre', { className: 'designer-raw' })
  const element = h('div', { className: 'designer-inspector', tabIndex: -1 }, title, note, grid.element, xml)
  const latest = createLatest()
  let shownNodeId: string | undefined
  /** The property to edit once its node is shown, and what had the focus before. */
  let toEdit: { nodeId: string; key: string; focused: Element | null; claim?: FocusClaim } | undefined

  return {
    element,
    commit: grid.commit,
    /** Whether the field is a property's and holds no text that is still to be sent. */
    isCommitted: (field: TextField) =>
      grid.element.contains(field) &&
      field.value === field.defaultValue &&
      !field.validity.badInput &&
      field.ariaInvalid !== 'true',
    show: (nodeId: string | undefined) => void show(nodeId).catch(reportUnexpected),
    /**
     * Focuses the property when the node is shown, unless the user has moved the focus by then. The property also gets
     * what is typed during `claim`.
     */
    edit(nodeId: string, key: string, claim = toEdit?.claim) {
      toEdit = { nodeId, key, focused: document.activeElement, claim }
    },
  }

  async function show(nodeId: string | undefined) {
    const isCurrent = latest.begin()
    const isOther = nodeId !== shownNodeId
    // The next click and text are meant for the new node. A busy page handles them before any response or timer.
    if (isOther && grid.element.contains(document.activeElement)) element.focus({ preventScroll: true })
    grid.element.inert = isOther
    const clearing = isOther && setTimeout(() => isCurrent() && clear(), CLEAR_DELAY_MS)
    const content = await load(nodeId)
    if (clearing) clearTimeout(clearing)
    // While an edit is under way, these values are older than what the user typed. Its response redraws the view.
    if (!isCurrent() || (session.isBusy() && nodeId === shownNodeId)) return
    shownNodeId = nodeId
    grid.element.inert = false
    setText(title, content.title)
    setText(note, content.note)
    setText(xml, content.xml)
    keepFocusIn(element, () => grid.show(nodeId ?? '', content.sections ?? []))
    const edited = toEdit
    toEdit = undefined
    if (edited?.nodeId !== nodeId) edited?.claim?.cancel()
    else if (edited?.claim) edited.claim.give(() => focusEditor(edited.key))
    else if (edited?.focused === document.activeElement) focusEditor(edited.key)
  }

  /** Shows that the fields of the previous node can't be used any more. */
  function clear() {
    shownNodeId = undefined
    keepFocusIn(element, () => grid.show('', []))
  }

  function focusEditor(key: string) {
    const row = grid.element.querySelector(`[data-key="${CSS.escape(key)}"]`)
    const section = row?.closest('details')
    if (section) section.open = true
    const editor = row?.querySelector<HTMLElement>('input, select')
    editor?.focus()
    if (editor instanceof HTMLInputElement) editor.select()
  }

  async function load(nodeId: string | undefined): Promise<Content> {
    const { formState } = session.snapshot()
    const node = nodeId === undefined ? undefined : formState?.document.nodes[nodeId]
    if (nodeId === undefined || (formState && !node)) return { note: 'No node selected.' }
    if (node?.type === OPAQUE_TYPE) return loadRaw(node)

    const updates = session.updates()
    const result = await bridge.designer.inspector({ sessionId, nodeId }).catch(asRefusal)
    if (!result.ok) return { note: result.reason || 'inspector unavailable' }
    const isFromExtension = node?.origin === 'extension'
    const disabled = isFromExtension || formState?.readOnly === true
    const sections = result.inspector.sections.map(({ key, title, rows }) => ({
      key,
      title,
      rows: rows.map((row) => ({
        ...withRefusedValue(
          propertyRow(row, node, (value) => {
            // The file or another window may have changed the property while the user was typing.
            const replaces = session.updates() === updates ? undefined : (row.value ?? '')
            session.send({ kind: 'set-property', nodeId, key: row.property.key, value, replaces })
          }),
          nodeId,
        ),
        disabled,
        addSuggestions: nameSuggestions(session, nodeId, row.property),
      })),
    }))
    if (!isFromExtension) return { sections }
    const source = node.sourceExtension ? `extension ${node.sourceExtension}` : 'a form extension'
    return { sections, note: `From ${source} — read-only in the base form designer.` }
  }

  function withRefusedValue(row: PropertyRow, nodeId: string): PropertyRow {
    const refused = session
      .refusedValues()
      .find((other) => other.nodeId === nodeId && other.propertyKey === row.key)
    if (!refused || row.kind !== 'text') return row
    const discard = () => session.discardRefused(refused)
    const reset = { tooltip: 'Discard the refused text', run: discard }
    return { ...row, value: `${refused.value ?? ''}`, problem: refused.message, discard, reset }
  }

  async function loadRaw(node: CanvasNode): Promise<Content> {
    const result = await bridge.designer.raw({ sessionId, nodeId: node.id }).catch(asRefusal)
    return {
      title: `Unknown control (${opaqueTypeOf(node)})`,
      note: 'This control type has no registered widget — it is preserved as raw XML and round-trips unchanged.',
      xml: result.ok ? result.xml : result.reason || 'raw XML unavailable',
    }
  }
}

type SetValue = (value: PropertyValue | undefined) => void

function propertyRow(row: InspectorRow, formNode: CanvasNode | undefined, set: SetValue): PropertyRow {
  const { key, label, required, validation } = row.property
  const isExplicit = row.origin === 'explicit'
  const isInFile = typeof formNode?.opaque?.raw[key] === 'object'
  const isAtFileValue = isInFile && formNode?.properties[key] === undefined
  const resetTooltip = isInFile
    ? 'Reset to file value (restores the value stored in the file)'
    : 'Reset to default (removes the explicit value)'
  return {
    // In a form, only an empty text removes a value that the file has.
    ...editorValue(row, (value) => set(value ?? (formNode && ''))),
    key,
    label,
    tooltip: key,
    hint: validation?.message,
    dimmed: !isExplicit,
    badge: formNode?.extensionProperties?.includes(key)
      ? extensionBadge('Effective value comes from an extension property modification')
      : undefined,
    reset:
      isExplicit && !required && !isAtFileValue
        ? { tooltip: resetTooltip, run: () => set(undefined) }
        : undefined,
  }
}

function editorValue({ property, value, effectiveValue, origin }: InspectorRow, set: SetValue): EditorValue {
  if (property.kind === 'boolean') return { kind: 'checkbox', value: effectiveValue === true, onChange: set }
  if (property.kind === 'number')
    return {
      kind: 'number',
      value: typeof effectiveValue === 'number' ? effectiveValue : undefined,
      onChange: set,
    }
  const text = { value: `${value ?? ''}`, onChange: (text: string) => set(text || undefined) }
  if (property.kind === 'options' && property.options)
    return {
      kind: 'select',
      options: property.required ? property.options : [{ value: '', label: '(unset)' }, ...property.options],
      ...text,
    }
  return { kind: 'text', placeholder: origin === 'default' ? `${effectiveValue}` : undefined, ...text }
}

function setText(element: HTMLElement, text = '') {
  if (element.textContent !== text) element.textContent = text
}
