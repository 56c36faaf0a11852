/*
 * Checks which problems are reported for small XML elements, and where. Two builders assemble the
 * XML, and each finding is reduced to its code and the text it marks, so the cases need no
 * positions.
 */
import { expect, test } from 'vitest'
import { markupFindings } from './markup-findings'

/**
 * The `run()` in the leading comment must not count as a declared name, or "stop" in the "a new
 * name" case would be reported.
 */
const method = (name: string, code: string) =>
  `<Method>\n<Name>${name}</Name>\n<Source><![CDATA[\n/// run()\n${code}\n]]></Source></Method>`
const element = (...methods: string[]) => `<AxForm>\n<Methods>${methods.join('\n')}</Methods>\n</AxForm>`

/** The findings as "code @ marked text". */
function found(xml: string): string[] {
  const lines = xml.split('\n')
  // Cutting from the start line alone works because a finding never spans lines.
  return markupFindings(xml).map(
    ({ code, start, end }) => `${code} @ ${lines[start.line]?.slice(start.character, end.character)}`,
  )
}

// Names match regardless of case: "stop" declares `Run`, which "run" already has, so the mark is
// on the `<Name>` content "stop".
test.each([
  ['code between methods', element(method('a', 'void a() { }'), 'void b()\n{\n}'), ['stray-text @ void b()']],
  ['code with "]]>"', element(method('a', "void a() { s = ']]>'; }")), ["code-end @ '; }"]],
  ['a comment around a method', element(`<!-- ${method('a', '')} -->`), ['stray-comment @ <!-- <Method>']],
  [
    'a name that another method has',
    element(method('run', 'void run() { }'), method('stop', '[Wrap(1)]\nvoid Run() { }')),
    ['method-name-taken @ stop'],
  ],
  [
    'two methods of one name',
    element(method('run', 'void run() { }'), method('run', 'void run() { }')),
    ['method-name-taken @ run'],
  ],
  ['a new name', element(method('run', 'void go() { }'), method('stop', 'void stop() { }')), []],
  [
    'equal names in the lists of two data sources',
    element(method('init', 'void init() { }')) + element(method('init', 'void init() { }')),
    [],
  ],
])('%s', (_name, xml, expected) => expect(found(xml)).toEqual(expected))
