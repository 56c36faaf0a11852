/*
 * Checks which folders locationOutside names for a file, with one innermost folder requested.
 */
import { expect, test } from 'vitest'
import { locationOutside, pathParts } from './uri-label'

const METADATA = 'C:\\Dev\\CustomerB\\Store'

// In the Store2 row the paths first differ at index 3, which is also the innermost folder, so
// "Store2" stands alone without an ellipsis.
test.each([
  ['c:/dev/customerb/store/Isv/Isv/AxClass', [METADATA], undefined],
  ['C:/Dev/CustomerA/Store/Isv/Isv/AxClass', [], undefined],
  ['C:/Dev/CustomerA/Store/Isv/Isv/AxClass', [METADATA], 'CustomerA/…/AxClass'],
  // The other customer's repository is still the workspace.
  ['C:/Dev/CustomerA/Store/Isv', [METADATA, 'C:\\Dev\\CustomerA\\Code\\'], 'CustomerA/Store/Isv'],
  ['C:/Dev/CustomerB/Store2', [METADATA], 'Store2'],
  ['C:/Dev', [METADATA], 'Dev'],
  ['//server/share/Isv', ['\\\\server\\share', METADATA], undefined],
  ['D:/Notes/Old/2024', [METADATA], 'D:/…/2024'],
])('a file in %s, with %j open, is shown in %s', (folder, openFolders, location) =>
  expect(locationOutside(pathParts(folder), openFolders, 1)?.join('/')).toBe(location),
)
