/*
 * Requires the children always written for these extensions, after `Name`, to match
 * `listedChildren` in content and order.
 */
import { expect, test } from 'vitest'
import { listedChildren } from './child-order'
import { alwaysWrittenChildren } from './new-element'

test.each([
  'AxDataEntityViewExtension',
  'AxQuerySimpleExtension',
  'AxSecurityRoleExtension',
  'AxViewExtension',
])('a new %s has every list of the real ones', (type) =>
  expect(['Name', ...alwaysWrittenChildren(type)]).toEqual(listedChildren(type)),
)
