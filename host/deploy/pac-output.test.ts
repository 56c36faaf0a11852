/*
 * Checks how the text that `pac` prints becomes events, and how the sign-in for an environment is
 * picked from its list. Both tests use literal output and run no tool.
 */
import { expect, test } from 'vitest'
import { createPacOutputParser, findSignIn, type PacOutputEvent, parseSignIns } from './pac-output'

test('each complete line gives its new identifiers, then its kind', () => {
  const guid = '0a1b2c3d-0000-1111-2222-333344445555'
  const events: PacOutputEvent[] = []
  const feed = createPacOutputParser((event) => events.push(event))
  // The chunk ends within a word, so "fai" must be held back until "led..." completes the line.
  // The repeated identifier gives no second event, and "short" has fewer than the eight characters
  // required.
  feed(`Submitting, Operation ID: "${guid}xyz"\r\nrequestId=${guid} tracking id: short\n[ 40%] fai`)
  feed('led...\nError summary: 0 errors\n3 errors\nPackage deployed succesfully, no error\nError: unfinished')
  expect(events.map(({ kind, text }) => `${kind}: ${text}`)).toEqual([
    `correlation: ${guid}`,
    `progress: Submitting, Operation ID: "${guid}xyz"`,
    'error: [ 40%] failed...',
    'completion: Package deployed succesfully, no error',
  ])
})

test.each([
  ['[1]   *   UNIVERSAL me@x Dev https://DEV.crm.example/\r\n', '1'],
  ['[1] https://contoso-dev.crm.example/', undefined],
  ['[1] * https://a.dev.crm.example/\n[2] https://dev.crm.example', '2'],
  ['[1] https://dev.crm.example/\n[2] * https://dev.crm.example/\n[3] https://dev.crm.example/', '2'],
  ['[1] * https://other.example/\n[2] https://dev.crm.example/\n[3] https://dev.crm.example/', '3'],
  ['No profiles', undefined],
])('in %j, the sign-in for dev.crm.example has the number %s', (list, expected) => {
  // The URL parser lowercases the host and drops the default port 443, so this address equals
  // `dev.crm.example`.
  expect(findSignIn(parseSignIns(list), 'https://Dev.crm.example:443/')?.index).toBe(expected)
})
