/*
 * Runs payloads through `normalizeBuildStartPayload` and compares each with the request that
 * should be left of it.
 */
import { expect, test } from 'vitest'
import { normalizeBuildStartPayload } from './start-payload'

const ref = { name: 'T', axType: 'AxTable', folder: 'Tables' }

// `toEqual` ignores undefined properties, so dropped `options` and `elements` needn't be listed.
test.each([
  ['Fleet', { modules: ['Fleet'] }],
  [null, { modules: [] }],
  [{ modules: 'A', elements: { refs: [ref] } }, { modules: [] }],
  [
    { modules: ['A', '', 3, 'B'], options: { xref: true, syncDatabase: 'yes' } },
    { modules: ['A', 'B'], options: { xref: true } },
  ],
  [
    { modules: ['A'], elements: { projectName: 'P', refs: [ref, { name: 'X' }, null] } },
    { modules: ['A'], elements: { projectName: 'P', refs: [ref] } },
  ],
])('%j becomes %j', (payload, request) => expect(normalizeBuildStartPayload(payload)).toEqual(request))
