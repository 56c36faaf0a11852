/*
 * Runs `bestPracticeDiagnostics` on small sources: some must give exactly one finding, others
 * none, and the last test checks the order across rules. No section is passed and no class has the
 * shell's name, so the one-method rule stays silent. The `isPrescribed` callback decides whether a
 * method counts as a wrapper or as new.
 */
import { parseXpp } from '@tarn-forge/xpp-parser'
import { expect, test } from 'vitest'
import { bestPracticeDiagnostics } from './best-practices'

const inMethod = (statement: string) => `class Demo { void run() { ${statement} } }`
const extension = (members: string) =>
  `[ExtensionOf(tableStr(DemoTable))]\nfinal class Demo_Extension { ${members} }`

test.each([
  [
    inMethod('info("Done");'),
    'use-labels',
    '"Done"',
    'Use a label (@Labels:Code) instead of a string literal in info()',
  ],
  [
    inMethod("throw error('No');"),
    'use-labels',
    "'No'",
    'Use a label (@Labels:Code) instead of a string literal in error()',
  ],
  [
    extension('void insert() { this.x(); }'),
    'coc-missing-next',
    'void insert() { this.x(); }',
    "CoC method 'insert' never calls next — it breaks the chain for this method",
  ],
  ['class demo { }', 'naming-convention', 'demo', "Type 'demo' should be PascalCase"],
  ['interface demo { }', 'naming-convention', 'demo', "Type 'demo' should be PascalCase"],
  ['class Demo { void Run() { } }', 'naming-convention', 'Run', "Method 'Run' should be camelCase"],
])('%s', (source, code, text, message) => {
  const tree = parseXpp(source)
  // `indexOf` takes the first occurrence, so the text must not appear earlier in the source. `Run`
  // is found at offset 18, and its range ends at 21.
  const start = tree.lines.positionAt(source.indexOf(text))
  const end = tree.lines.positionAt(source.indexOf(text) + text.length)
  // Must answer false for `Run`, because the naming rule also keeps quiet on undefined.
  const isPrescribed = (method: string) => method === 'insert'
  expect(bestPracticeDiagnostics(tree, isPrescribed)).toEqual([
    { code, message, severity: 'warning', start, end },
  ])
})

// `isPrescribed` keeps its default, which answers false. Upper-case method names would therefore
// be reported, and the event handlers escape only through their subscription attributes.
test.each([
  ['a formatted text', inMethod('info(strFmt("%1", 1));')],
  ['a literal in second place', inMethod('info(a, "x");')],
  ['a different letter case', inMethod('Info("x");')],
  ['a method of that name', inMethod('log.info("x");')],
  ['a label', inMethod('info("@DemoFleet:Done"); warning(\'@SYS12345\');')],
  ['next inside a condition', extension('void insert() { if (a) { next insert(); } }')],
  ['a method without a body', extension('void insert();')],
  ['a new method of an extension', extension('void log() { this.x(); }')],
  ['no extension', inMethod('this.x();')],
  [
    'an event handler',
    `class Demo
    {
      [DataEventHandler(tableStr(DemoTable), DataEventType::Inserted)]
      public static void DemoTable_onInserted(Common sender, DataEventArgs e) { }
      [PostHandlerFor(classStr(DemoPrice), methodStr(DemoPrice, run))]
      public static void DemoPrice_Post_run(XppPrePostArgs args) { }
    }`,
  ],
  ['names that begin with neither case', 'class _demo { void _Run() { } }'],
])('%s is not reported', (_name, source) => expect(bestPracticeDiagnostics(parseXpp(source))).toEqual([]))

test('findings are grouped by rule', () => {
  // `Insert` comes first in the source, yet its naming finding is last, because each rule goes
  // through the whole tree before the next one starts.
  const source = extension('void Insert() { info("x"); } void remove() { }')
  const isPrescribed = (method: string) => method === 'remove'
  expect(bestPracticeDiagnostics(parseXpp(source), isPrescribed).map(({ code }) => code)).toEqual([
    'use-labels',
    'coc-missing-next',
    'naming-convention',
  ])
})
