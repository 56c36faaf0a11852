/*
 * Feeds relayed rows to the resolver and compares the whole decision for each, covering all five
 * kinds of resolution.
 */
import { expect, test } from 'vitest'
import { resolveMenuRelay } from './menu-relay'

// The first element is the channel and the rest are its arguments. A bare "menu:zoom" gives an
// undefined `zoomDir`, and the number 7 is ignored because it isn't a string.
test.each([
  [['menu:help-about'], { kind: 'native', action: 'about' }],
  [['menu:run-cancel-build'], { kind: 'cancel-build' }],
  [['menu:zoom'], { kind: 'native', action: 'zoom', zoomDir: undefined }],
  [['menu:zoom', 'in'], { kind: 'native', action: 'zoom', zoomDir: 'in' }],
  [['menu:file-preferences'], { kind: 'forward', channel: 'menu:file-preferences', args: [] }],
  [['menu:debug-logpoint', 1], { kind: 'forward', channel: 'menu:debug-logpoint', args: [1] }],
  [['menu:workspace-open-file', '/a'], { kind: 'resend', channel: 'menu:workspace-open-file', args: ['/a'] }],
  [['menu:workspace-open'], { kind: 'ignore' }],
  [['menu:workspace-open-recent', '/a'], { kind: 'ignore' }],
  [[7], { kind: 'ignore' }],
])('the relayed row %j is resolved', ([channel, ...args], resolution) =>
  expect(resolveMenuRelay(channel, args)).toEqual(resolution),
)
