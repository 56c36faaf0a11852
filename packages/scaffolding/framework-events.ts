/*
 * Keeps a catalogue of the events that the platform raises, and writes the X++ methods that handle
 * them or subscribe to a declared delegate. The catalogue is written as compact strings, which
 * `events` expands once when the module loads; `EVENT_FAMILIES` then ties each group to its
 * attribute and enum. For a framework event, the stub function finds the family, then the event,
 * and combines both with the target's name. Both stub functions leave the final layout to
 * `handlerText`.
 */
import type { ExtensionTargetKind } from './extension-kinds'
import { handlerText, parameterList, variableName } from './method-stubs'

/** An event that the platform raises by itself, so that no delegate has to be declared for it. */
export interface FrameworkEvent {
  /** "on" and the event type, as in `onInserted`. */
  name: string
  /**
   * The member of the family's enum, as in `DataEventType::Inserted`.
   */
  eventType: string
  /** The class of the event's arguments; null when it passes none. */
  argsType: string | null
  /** The method around which the event is raised. */
  sourceMethod?: string
  /**
   * Set only on the four table events whose names start with "Final".
   */
  preCommitOnly?: boolean
}

export type EventFamily = 'table' | 'form' | 'formDataSource' | 'formControl'

export interface EventFamilyInfo {
  family: EventFamily
  attribute: string
  enumType: string
  events: readonly FrameworkEvent[]
}

export interface FrameworkHandlerStubOptions {
  family: string
  /**
   * A string is looked up in the family, ignoring case. An event object is used as it is, without
   * a check that it belongs to the family.
   */
  event: string | FrameworkEvent
  targetName: string
  /**
   * Read only for the family "formDataSource"; defaults to the target's name.
   */
  dataSource?: string
  control?: string
  /**
   * Replaces the whole default name, including the prefix for the target, data source or control.
   */
  methodName?: string
}

export interface DelegateHandlerStubOptions {
  targetName: string
  delegate: string
  isStatic?: boolean
  /** Defaults to "class". */
  targetKind?: ExtensionTargetKind
  methodName?: string
  /** The delegate's own parameters; absent if they aren't known. */
  params?: readonly { type: string; name: string }[]
}

/**
 * Order matters where two events share a source method: the one before the method has to precede
 * the one after it. `chooseHandlerStub` takes the last match, so "insert" finds Inserted and not
 * Inserting. Events without a source method can be found only by their own name.
 */
export const TABLE_EVENTS: readonly FrameworkEvent[] = [
  ...events('ValidateEventArgs', 'ValidatingWrite:validateWrite ValidatedWrite:validateWrite'),
  ...events('ValidateEventArgs', 'ValidatingDelete:validateDelete ValidatedDelete:validateDelete'),
  ...events('ValidateFieldEventArgs', 'ValidatingField:validateField ValidatedField:validateField'),
  ...events(
    'ValidateFieldValueEventArgs',
    'ValidatingFieldValue:validateFieldValue ValidatedFieldValue:validateFieldValue',
  ),
  ...events('ModifyFieldEventArgs', 'ModifyingField:modifiedField ModifiedField:modifiedField'),
  ...events(
    'ModifyFieldValueEventArgs',
    'ModifyingFieldValue:modifiedFieldValue ModifiedFieldValue:modifiedFieldValue',
  ),
  ...events(null, 'Inserting:insert Inserted:insert Updating:update Updated:update'),
  ...events(null, 'Deleting:delete Deleted:delete'),
  ...events(null, 'InitializingRecord:initValue InitializedRecord:initValue'),
  ...events('DefaultFieldEventArgs', 'DefaultingField DefaultedField'),
  ...events(null, 'DefaultingRow DefaultedRow'),
  ...events('DefaultingDependenciesEventArgs', 'GettingDefaultingDependencies GotDefaultingDependencies'),
  ...events(null, 'PostingLoad PostedLoad'),
  ...events(
    'ValidateEventArgs',
    'FinalDeleteValidation:finalDeleteValidation FinalInsertValidation:finalInsertValidation ' +
      'FinalReadValidation:finalReadValidation FinalUpdateValidation:finalUpdateValidation',
  ).map((event) => ({ ...event, preCommitOnly: true })),
]

const FORM_EVENTS: readonly FrameworkEvent[] = events(
  'FormEventArgs',
  'Initializing:init Initialized:init Closing:close PostRun:run Activated:activate',
)

/**
 * The pieces of the string need the space at their ends, because `events` splits on single spaces
 * and would otherwise read two rows as one.
 */
const FORM_DATA_SOURCE_EVENTS: readonly FrameworkEvent[] = events(
  'FormDataSourceEventArgs',
  'Activated:active Deleting:delete Deleted:delete ValidatingWriting:validateWrite ' +
    'ValidatedWrite:validateWrite Writing:write Written:write Creating:create Created:create ' +
    'QueryExecuted:executeQuery PostLinkActive:linkActive Initialized:init ' +
    'ValidatingDelete:validateDelete ValidatedDelete:validateDelete Reread:reread ' +
    'SelectionChanged:selectionChanged MarkChanged:markChanged LeavingRecord:leaveRecord ' +
    'LeftRecord:leaveRecord',
)

const FORM_CONTROL_EVENTS: readonly FrameworkEvent[] = events(
  'FormControlEventArgs',
  'Modified:modified Validating:validate Validated:validate Leaving:leave LostFocus:leave Enter:enter ' +
    'GotFocus:gotFocus Clicked:clicked SelectionChanging:selectionChange PageActivated:pageActivated ' +
    'AllowPageDeactivate:allowPageDeactivate Expanding:expand Expanded:expand TabChanged:tabChanged ' +
    'DialogClosed:dialogClosed',
)

/**
 * A new family needs a row here, a member in `EventFamily` and an entry in the lookup within
 * `frameworkEventHandlerStub`.
 */
export const EVENT_FAMILIES: readonly EventFamilyInfo[] = [
  { family: 'table', attribute: 'DataEventHandler', enumType: 'DataEventType', events: TABLE_EVENTS },
  { family: 'form', attribute: 'FormEventHandler', enumType: 'FormEventType', events: FORM_EVENTS },
  {
    family: 'formDataSource',
    attribute: 'FormDataSourceEventHandler',
    enumType: 'FormDataSourceEventType',
    events: FORM_DATA_SOURCE_EVENTS,
  },
  {
    family: 'formControl',
    attribute: 'FormControlEventHandler',
    enumType: 'FormControlEventType',
    events: FORM_CONTROL_EVENTS,
  },
]

/** Looks an event up by its "on" name, ignoring case. */
export function findFrameworkEvent(family: string, name: string): FrameworkEvent | null {
  const info = EVENT_FAMILIES.find((row) => row.family === family)
  // An unknown family gives null just as an unknown event does; `familyInfo` is for callers that
  // need an error instead.
  return info?.events.find((event) => event.name.toLowerCase() === name.toLowerCase()) ?? null
}

function familyInfo(family: string): EventFamilyInfo {
  const info = EVENT_FAMILIES.find((row) => row.family === family)
  if (!info) throw new Error(`unknown event family: ${family}`)
  return info
}

/** The text of a method that handles a framework event; throws for one that the catalogue lacks. */
export function frameworkEventHandlerStub(options: FrameworkHandlerStubOptions): string {
  const { targetName: target, dataSource = target, control = '<Control>' } = options
  const info = familyInfo(options.family)
  // The catalogue's spelling is used from here on, so "oninserted" still produces a method name
  // ending in `onInserted`.
  const event =
    typeof options.event === 'string' ? findFrameworkEvent(info.family, options.event) : options.event
  if (!event) throw new Error(`unknown ${info.family} event: ${options.event}`)

  // All four entries are built and the family picks one. `owner` is the prefix of the default
  // method name: the data source or control where there is one, and otherwise the target.
  const { names, sender, owner } = {
    table: { names: `tableStr(${target})`, sender: 'Common', owner: target },
    form: { names: `formStr(${target})`, sender: 'xFormRun', owner: target },
    formDataSource: {
      names: `formDataSourceStr(${target}, ${dataSource})`,
      sender: 'FormDataSource',
      owner: dataSource,
    },
    formControl: { names: `formControlStr(${target}, ${control})`, sender: 'FormControl', owner: control },
  }[info.family]

  const isTable = info.family === 'table'
  const { argsType } = event
  // All data events share one delegate type, so the handler has to cast its arguments.
  const parameterType = isTable ? 'DataEventArgs' : argsType
  // The sender arrives as `Common`, so a table handler first casts it to the target's own type, as
  // in `CustTable custTable = _sender as CustTable;`. The casts are written only for tables.
  const casts = [`${target} ${variableName(target)} = _sender as ${target};`]
  // With a null `argsType`, as for Inserted, there is nothing to cast to, though a table handler
  // still declares `_args`.
  if (argsType) casts.push(`${argsType} eventArgs = _args as ${argsType};`)
  // For the table Fleet and `onInserted`, the attribute is `DataEventHandler(tableStr(Fleet),
  // DataEventType::Inserted)` and the method is `Fleet_onInserted(Common _sender, DataEventArgs
  // _args)`.
  return handlerText(
    `${info.attribute}(${names}, ${info.enumType}::${event.eventType})`,
    options.methodName ?? `${owner}_${event.name}`,
    `${sender} _sender${parameterType ? `, ${parameterType} _args` : ''}`,
    [...(isTable ? casts : []), `// handle ${event.name}`],
  )
}

/** The text of a method that subscribes to a delegate which a class or table declares. */
export function delegateHandlerStub(options: DelegateHandlerStubOptions): string {
  const { targetName: target, delegate, isStatic, targetKind = 'class', methodName, params } = options
  const delegateName = `${isStatic ? 'staticDelegateStr' : 'delegateStr'}(${target}, ${delegate})`
  // Only absent `params` lead to the default sender and arguments. An empty array is a known
  // signature without parameters, and has to stay empty for the handler to match its delegate.
  return handlerText(
    `SubscribesTo(${targetKind}Str(${target}), ${delegateName})`,
    methodName ?? `${target}_${delegate}`,
    params ? parameterList(params) : 'Common _sender, DataEventArgs _args',
    [`// handle ${delegate}`],
  )
}

/** Rows written as "EventType:sourceMethod", separated by spaces. */
function events(argsType: string | null, rows: string): FrameworkEvent[] {
  // "Inserted:insert" becomes the name `onInserted`, the event type `Inserted` and the source
  // method `insert`. A row without a colon, such as "DefaultingRow", gets no `sourceMethod` key at
  // all.
  return rows.split(' ').map((row) => {
    const [eventType, sourceMethod] = row.split(':')
    return { name: `on${eventType}`, eventType: eventType!, argsType, ...(sourceMethod && { sourceMethod }) }
  })
}
