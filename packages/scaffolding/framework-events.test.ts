/*
 * Pins down the event catalogue and the X++ text that is generated from it. The first tests check
 * the catalogue and its lookup by name, and the later ones compare stubs for framework events and
 * for declared delegates, including the defaults used when a data source, control or method name
 * is left out.
 */
import { expect, test } from 'vitest'
import {
  delegateHandlerStub,
  EVENT_FAMILIES,
  type FrameworkHandlerStubOptions,
  findFrameworkEvent,
  frameworkEventHandlerStub,
  TABLE_EVENTS,
} from './framework-events'

test('the catalogue holds four families, and marks the events before a commit', () => {
  // The catalogue is parsed from long strings, so a row lost or fused with its neighbour shows up
  // as a wrong count.
  expect(EVENT_FAMILIES.map(({ family, events }) => [family, events.length])).toEqual([
    ['table', 32],
    ['form', 5],
    ['formDataSource', 19],
    ['formControl', 15],
  ])
  expect(TABLE_EVENTS.filter((event) => event.preCommitOnly).map((event) => event.eventType)).toEqual([
    'FinalDeleteValidation',
    'FinalInsertValidation',
    'FinalReadValidation',
    'FinalUpdateValidation',
  ])
})

// The lookup ignores case but needs the "on" prefix. A miss returns null, which the optional
// chaining in the assertion turns into undefined.
test.each([
  ['table', 'ONINSERTED', 'Inserted'],
  ['table', 'Inserted', undefined],
  ['formDataSource', 'onValidatingWriting', 'ValidatingWriting'],
  ['report', 'onInserted', undefined],
])('family %s, name %s finds %s', (family, name, eventType) =>
  expect(findFrameworkEvent(family, name)?.eventType).toBe(eventType),
)

test('a table handler declares the record', () => {
  // The whole text is compared, so indentation counts: the attribute line has none, and the lines
  // after it start at four spaces.
  expect(
    frameworkEventHandlerStub({ family: 'table', event: 'onValidatedWrite', targetName: 'CustTable' }),
  ).toBe(`[DataEventHandler(tableStr(CustTable), DataEventType::ValidatedWrite)]
    public static void CustTable_onValidatedWrite(Common _sender, DataEventArgs _args)
    {
        CustTable custTable = _sender as CustTable;
        ValidateEventArgs eventArgs = _args as ValidateEventArgs;
        // handle onValidatedWrite
    }`)
})

// Only the attribute and the header are compared. A missing data source falls back to the target's
// name, a missing control to the placeholder `<Control>`, and a given method name replaces the
// whole default, prefix included.
test.each<[Omit<FrameworkHandlerStubOptions, 'targetName'>, string, string]>([
  [
    { family: 'table', event: 'oninserted', methodName: 'added' },
    'DataEventHandler(tableStr(Fleet), DataEventType::Inserted)',
    'added(Common _sender, DataEventArgs _args)',
  ],
  [
    { family: 'form', event: 'onClosing' },
    'FormEventHandler(formStr(Fleet), FormEventType::Closing)',
    'Fleet_onClosing(xFormRun _sender, FormEventArgs _args)',
  ],
  [
    { family: 'formDataSource', event: 'onWritten' },
    'FormDataSourceEventHandler(formDataSourceStr(Fleet, Fleet), FormDataSourceEventType::Written)',
    'Fleet_onWritten(FormDataSource _sender, FormDataSourceEventArgs _args)',
  ],
  [
    { family: 'formControl', event: 'onClicked' },
    'FormControlEventHandler(formControlStr(Fleet, <Control>), FormControlEventType::Clicked)',
    '<Control>_onClicked(FormControl _sender, FormControlEventArgs _args)',
  ],
])('%o', (options, attribute, header) =>
  expect(
    frameworkEventHandlerStub({ ...options, targetName: 'Fleet' })
      .split('\n')
      .slice(0, 2),
  ).toEqual([`[${attribute}]`, `    public static void ${header}`]),
)

test('a family or event outside the catalogue is refused', () => {
  // Returns a function instead of calling the generator, because `toThrow` has to make the call
  // itself to catch the error.
  const stub = (family: string, event: string) => () =>
    frameworkEventHandlerStub({ family, event, targetName: 'Fleet' })
  expect(stub('report', 'onInserted')).toThrow('unknown event family: report')
  expect(stub('form', 'onInserted')).toThrow('unknown form event: onInserted')
})

test('a delegate handler takes the parameters of its delegate', () => {
  const params = [
    { type: 'DemoRentalTable', name: '_rental' },
    { type: 'Amount', name: '_due' },
  ]
  expect(
    delegateHandlerStub({ targetName: 'DemoRentalService', delegate: 'rentalClosed', params }),
  ).toBe(`[SubscribesTo(classStr(DemoRentalService), delegateStr(DemoRentalService, rentalClosed))]
    public static void DemoRentalService_rentalClosed(DemoRentalTable _rental, Amount _due)
    {
        // handle rentalClosed
    }`)
  // An empty parameter list means that the delegate takes none, so the header ends in `()` and not
  // in the default sender and arguments.
  expect(
    delegateHandlerStub({
      targetName: 'Fleet',
      delegate: 'moved',
      isStatic: true,
      targetKind: 'table',
      params: [],
    }),
  ).toContain(`[SubscribesTo(tableStr(Fleet), staticDelegateStr(Fleet, moved))]
    public static void Fleet_moved()`)
})
