/*
 * Checks what the parsers make of result files and console lines, including input that must yield
 * no outcome. Each row of the first table holds XML and the expected results as class, method,
 * outcome, milliseconds and message; the second pairs a console line with its outcome.
 */
import { expect, test } from 'vitest'
import { parseConsoleTestLine, parseTestResultsXml } from './parse-results'

// The durations show the unit of each format: 140.5 is already in milliseconds and rounds to 141,
// 01:02:03.5 is 3723.5 seconds and gives 3,723,500, and 0.25 seconds gives 250.
test.each<[string, string, unknown[][]]>([
  [
    "the runner's own format, in milliseconds",
    `<test-suite name="A" success="false"><results><test-case name="A.a" success="true" time="140.5" /><test-case name="A.b" time="4"><failure><message> 1 &lt; 2 <![CDATA[</test-case> &amp;]]></message></failure></test-case><test-case name="A.c" success="true" skipped="true"/><test-case name="A.d" success="false"><infolog><error>No rate</error></infolog></test-case></results></test-suite>`,
    [
      ['A', 'a', 'passed', 141, null],
      ['A', 'b', 'failed', 4, '1 < 2 </test-case> &amp;'],
      ['A', 'c', 'skipped', null, null],
      ['A', 'd', 'failed', null, 'No rate'],
    ],
  ],
  [
    'TRX',
    '<UnitTestResult testName="N.A.a" outcome="Failed" duration="01:02:03.5"><Message>no</Message></UnitTestResult><UnitTestResult testName="b" outcome="NotExecuted"/><UnitTestResult testName="A.c (1.5)" outcome="Failed"><Message>no</Message></UnitTestResult>',
    [
      ['A', 'a', 'failed', 3_723_500, 'no'],
      ['', 'b', 'skipped', null, null],
      ['A', 'c', 'failed', null, '(1.5): no'],
    ],
  ],
  [
    'generic cases, in seconds',
    '<testsuite><testcase name="A.a" time="0.25"/><testcase name="A.b"><failure message="2 > &quot;1&quot;"/></testcase><Test name="A.c"><skipped/></Test></testsuite>',
    [
      ['A', 'a', 'passed', 250, null],
      ['A', 'b', 'failed', null, '2 > "1"'],
      ['A', 'c', 'skipped', null, null],
    ],
  ],
  ['a case that never ran', '<test-case name="A.a" success="true" execution="pending"/>', []],
  ['a case that is cut off', '<testcase name="A.a"><fail', []],
  ['a comment', '<!-- <testcase name="A.a"/> -->', []],
  ['TRX definitions without results', '<TestDefinitions><UnitTest name="a"/></TestDefinitions>', []],
])('reads %s', (_name, xml, rows) => {
  // Object.values follows property order, so reordering the fields of the object that toResult
  // returns breaks these expectations.
  expect(parseTestResultsXml(xml).map(Object.values)).toEqual(rows)
})

// A line that begins with the outcome is matched case-sensitively, so "passed A.a" gives nothing,
// while the form with "test" before the name also accepts SKIPPED.
test.each([
  ['  Passed A.a [3 ms]', 'passed'],
  ['Error A.a', 'failed'],
  ['12:00 Test A.a SKIPPED.', 'skipped'],
  ['passed A.a', undefined],
  ['Rainier Test Suite : 2 Run, 1 Failed', undefined],
])('the console line "%s" is %s', (line, outcome) => {
  expect(parseConsoleTestLine(line)?.outcome).toBe(outcome)
})
