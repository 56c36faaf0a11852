import { expect, test } from 'vitest'
import { createPacOutputParser, listsEnvironment, type PacOutputEvent } from './pac-output'

test('each complete line gives its new identifiers, then its kind', () => {
  const guid = '0a1b2c3d-0000-1111-2222-333344445555'
  const events: PacOutputEvent[] = []
  const feed = createPacOutputParser((event) => events.push(event))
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
  ['[1] https://DEV.crm.example/', true],
  ['[1] https://contoso-dev.crm.example/', false],
  ['[1] https://a.dev.crm.example/\n[2] https://dev.crm.example/', true],
  ['No profiles', false],
])('%j has a profile for dev.crm.example: %s', (list, expected) => {
  expect(listsEnvironment(list, 'https://Dev.crm.example:443/')).toBe(expected)
})
