import { expect, test } from 'vitest'
import { parseLogLines } from './text-log'
import { extractTodoTasks } from './todo-tasks'
import { parseXmlLog } from './xml-log'

/**
 * The first item has a second `Line` inside `Details`, whose 99 must not replace the 12. The
 * Generation item is a mere status message and is dropped. The zeros of the last item mean no
 * position, so its diagnostic has neither line nor column.
 */
const XML_LOG = `\uFEFF<?xml version="1.0" encoding="utf-8"?>
<Diagnostics
  GenerationTime="2026-03-02T09:15:04.1234567+00:00">
  <Items>
    <Diagnostic>
      <DiagnosticType>Compile</DiagnosticType><Severity>Fatal</Severity>
      <Path>dynamics://Class/A/Method/run</Path><Moniker>ExpectedToken</Moniker>
      <Details><Line>99</Line></Details><Line>12</Line><Column>9</Column>
      <Message>'&lt;' expected.
   at Parser </Message>
    </Diagnostic>
    <Diagnostic>
      <DiagnosticType>Generation</DiagnosticType><Severity>Informational</Severity><Message>mode</Message>
    </Diagnostic>
    <Diagnostic>
      <DiagnosticType>ExternalReference</DiagnosticType><Severity>Warning</Severity>
      <Path /><Line>0</Line><Column>0</Column><Message>not found</Message>
    </Diagnostic>
  </Items>
  <Aliases />
</Diagnostics>
`

// Spreading the string makes each character a chunk of its own, so every tag and the entity `&lt;`
// are cut somewhere.
test('an XML log is parsed wherever its chunks are cut', async () => {
  expect(await parseXmlLog([...XML_LOG])).toEqual({
    state: 'complete',
    diagnostics: [
      {
        severity: 'error',
        file: 'dynamics://Class/A/Method/run',
        line: 12,
        column: 9,
        code: 'ExpectedToken',
        message: "'<' expected.\n   at Parser",
      },
      { severity: 'warning', scope: 'environment', message: 'not found' },
    ],
  })
})

// Damage must not cost the diagnostics that can still be read. Without its last 60 characters the
// log ends inside the closing tag of the last `Message`, so only the first item remains.
test.each([
  ['no items', '<Diagnostics><Items /></Diagnostics>', 'complete', 0],
  ['no text', '\uFEFF', 'empty', 0],
  ['a missing end', XML_LOG.slice(0, -60), 'damaged', 1],
  ['a malformed item', XML_LOG.replace('</Moniker>', ''), 'damaged', 1],
  ['other text', 'Out of memory', 'damaged', 0],
])('an XML log with %s', async (_, text, state, count) => {
  const log = await parseXmlLog([text])
  expect([log.state, log.diagnostics.length]).toEqual([state, count])
})

test.each([
  [
    'Compile Error: Class Method dynamics://Class/A/Method/run: [(12,9),(12,27)]: No: way',
    { severity: 'error', file: 'dynamics://Class/A/Method/run', line: 12, column: 9, message: 'No: way' },
  ],
  [
    'Metadata Warning: AxTable/T/Field Groups/G: Empty.',
    { severity: 'warning', file: 'dynamics://Table/T/Field Groups/G', message: 'Empty.' },
  ],
  [
    'MetadataProvider Error: Class Method Job/run: [(3,5),(7,6)]: Bad',
    { severity: 'error', file: 'dynamics://Class/Job/Method/run', line: 3, column: 5, message: 'Bad' },
  ],
  ['Unspecified Fatal Error: file /Query/Q', { severity: 'error', message: 'file /Query/Q' }],
])('text log line %s', (line, diagnostic) => {
  expect(parseLogLines(`====\r\n${line}\r\nErrors: 1\r\n`)).toEqual([diagnostic])
})

test('tasks come from the diagnostics and the output, once each', () => {
  const line = (at: number) =>
    `TaskListItem Information: Class dynamics://Class/A: [(${at},5),(${at},9)]: todo x\r\n`
  const diagnostics = parseLogLines(`${line(3)}Compile Warning: TODO is not declared`)
  const task = { file: 'dynamics://Class/A', column: 5, message: 'todo x' }
  expect(extractTodoTasks(diagnostics, `Compiling TodoList\r\n${line(3)}${line(8)}`)).toEqual([
    { ...task, line: 3, source: 'diagnostics' },
    { ...task, line: 8, source: 'output' },
  ])
})
