// Forms in the platform's layout, and shorthands for editing them, for the tests of the form designer.
import type { DesignerCommand } from '@tarn-forge/xml-metadata/designer/commands'
import type { PropertyValue } from '@tarn-forge/xml-metadata/designer/document'
import { nodeName } from '@tarn-forge/xml-metadata/designer/form/form-nodes'
import {
  applyFormDesignerCommand,
  createFormDesignerSession,
  type FormDesignerSession,
  makeFormSetPropertyCommand,
  serializeFormDesigner,
} from '@tarn-forge/xml-metadata/designer/form/index'
import type { DesignerResult } from '@tarn-forge/xml-metadata/designer/result'

/**
 * One entry per line of output, without line breaks, so that nesting only has to put a tab before
 * each entry.
 */
export type Lines = string[]

/**
 * Text is inserted without escaping, so callers pass valid XML text. A string stays on the line of
 * its tags, while a list gets lines of its own, one tab deeper.
 */
export function element(tag: string, content: string | Lines, attributes = ''): Lines {
  // Attributes may contain a line break. Splitting there keeps one entry per line, so an enclosing
  // element indents the attribute line as well.
  if (content.length === 0) return `<${tag}${attributes} />`.split('\n')
  if (typeof content === 'string') return [`<${tag}${attributes}>${content}</${tag}>`]
  return [...`<${tag}${attributes}>`.split('\n'), ...content.map((line) => `\t${line}`), `</${tag}>`]
}

/**
 * The elements appear in the order of the object's keys, which therefore matters at the call
 * sites.
 */
export function elements(texts: Record<string, string>, attributes = ''): Lines {
  return Object.entries(texts).flatMap(([tag, text]) => element(tag, text, attributes))
}

interface ControlParts {
  /** The properties before `Type`. */
  common?: Record<string, string>
  /**
   * Written after `Type`, the extension element and the child controls.
   */
  own?: Record<string, string>
  /**
   * An empty list still writes an empty `Controls` element; leaving it out writes none.
   */
  children?: Lines[]
  tag?: string
}

export function control(type: string, name: string, parts: ControlParts = {}): Lines {
  const { common, own = {}, children, tag = 'AxFormControl' } = parts
  const content = [
    ...elements({ Name: name, ...common, Type: type }),
    ...element('FormControlExtension', '', '\n\ti:nil="true"'),
    ...(children ? element('Controls', children.flat()) : []),
    ...elements(own),
  ]
  // "Grid" gives `i:type="AxFormGridControl"`. The empty `xmlns` takes the control out of the
  // default namespace that `documentXml` declares on the root.
  return element(tag, content, ` xmlns=""\n\ti:type="AxForm${type}Control"`)
}

/**
 * Unlike `control`, this writes neither `Type` nor `i:type`; the kind appears only as the name
 * within `FormControlExtension`.
 */
export function extensionControl(name: string, kind: string): Lines {
  const extension = elements({ Name: kind, ExtensionComponents: '', ExtensionProperties: '' })
  return element('AxFormControl', [...element('Name', name), ...element('FormControlExtension', extension)])
}

/**
 * The table gets the same name as the data source, so `dataSource('CustTable')` reads from
 * `CustTable`.
 */
export function dataSource(name: string, referenced: Lines = []): Lines {
  const content = [
    ...elements({ Name: name, Table: name, Fields: '' }),
    ...element('ReferencedDataSources', referenced),
    ...elements({ DataSourceLinks: '', DerivedDataSources: '' }),
  ]
  return element('AxFormDataSource', content, ' xmlns=""')
}

export function formXml(
  controls: Lines[],
  design: Record<string, string> = {},
  dataSources: Lines[] = [],
): string {
  // The form is always named "Demo". Each design property carries its own empty `xmlns`, because
  // `Design` itself stays in the root's namespace.
  return documentXml('AxForm', [
    ...element('Name', 'Demo'),
    ...element('DataSources', dataSources.flat()),
    ...element('Design', [
      ...elements(design, ' xmlns=""'),
      ...element('Controls', controls.flat(), ' xmlns=""'),
    ]),
    ...element('Parts', ''),
  ])
}

interface ExtensionParts {
  added?: [parent: string, type: string, name: string][]
  /**
   * From the name of a control to its changed properties and their new values.
   */
  modified?: Record<string, Record<string, string>>
  design?: Record<string, string>
  dataSources?: Lines[]
}

export function extensionXml(
  name: string,
  { added = [], modified = {}, design = {}, dataSources = [] }: ExtensionParts,
): string {
  // Used for single controls and for the design. The capitalized `Name` and `Value` become tag
  // names through the shorthand object.
  const modifications = (values: Record<string, string>) =>
    element(
      'PropertyModifications',
      Object.entries(values).flatMap(([Name, Value]) =>
        element('AxPropertyModification', elements({ Name, Value })),
      ),
    )
  const changes = Object.entries(modified).flatMap(([target, values]) =>
    element('AxExtensionModification', [...element('Name', target), ...modifications(values)]),
  )
  // The added control is written under the tag `FormControl`, with the name of its parent beside
  // it rather than inside it.
  const additions = added.flatMap(([parent, type, name]) =>
    element('AxFormExtensionControl', [
      ...control(type, name, { tag: 'FormControl' }),
      ...element('Parent', parent),
    ]),
  )
  return documentXml('AxFormExtension', [
    ...element('Name', name),
    ...element('ControlModifications', changes),
    ...element('Controls', additions),
    ...element('DataSources', dataSources.flat()),
    ...modifications(design),
  ])
}

function documentXml(root: string, content: Lines): string {
  const namespaces =
    ' xmlns:i="http://www.w3.org/2001/XMLSchema-instance" xmlns="Microsoft.Dynamics.AX.Metadata.V6"'
  return ['<?xml version="1.0" encoding="utf-8"?>', ...element(root, content, namespaces)].join('\n')
}

export function tryOpen(xml: string, ...extensionTexts: string[]) {
  // Extensions are named by position, `Input0`, `Input1` and so on, so tests can refer to them by
  // these names.
  const extensions = extensionTexts.map((xml, index) => ({ name: `Input${index}`, xml }))
  return createFormDesignerSession(
    xml,
    { targetElementName: 'File', model: 'P', module: 'M' },
    { extensions },
  )
}

/**
 * For tests that expect the form to open; `tryOpen` returns the result, so a refusal can be
 * examined.
 */
export function open(xml: string, ...extensionTexts: string[]): FormDesignerSession {
  const result = tryOpen(xml, ...extensionTexts)
  if (!result.ok) throw new Error(result.reason)
  return result.value
}

/**
 * Takes the first node with this name. If there is none, the name itself is returned, so a caller
 * can also pass an id.
 */
export function idOf(session: FormDesignerSession, name: string): string {
  return Object.values(session.document.nodes).find((node) => nodeName(node) === name)?.id ?? name
}

/** Applies a command, and returns the reason if it or its factory was refused. */
export function run(
  session: FormDesignerSession,
  command: DesignerResult<DesignerCommand>,
): string | undefined {
  // A refused factory result already has the reason, so it is passed on and nothing is applied.
  const result = command.ok ? applyFormDesignerCommand(session, command.value) : command
  return result.ok ? undefined : result.reason
}

/**
 * The name is resolved to an id on each call. Leaving out `value` hands `undefined` to the command
 * factory.
 */
export function set(session: FormDesignerSession, name: string, key: string, value?: PropertyValue) {
  return run(session, makeFormSetPropertyCommand(session, idOf(session, name), key, value))
}

/**
 * Throws the reason if serialization is refused, so a test can compare the returned XML directly.
 */
export function save(session: FormDesignerSession): string {
  const result = serializeFormDesigner(session)
  if (!result.ok) throw new Error(result.reason)
  return result.xml
}
