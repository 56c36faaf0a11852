/*
 * Pins down the model rules with literal paths, rows and XML, so no index has to be opened;
 * several inputs mix letter case, since names are matched without regard to it.
 */
import { expect, test } from 'vitest'
import {
  createModelFinder,
  elementModelOfFile,
  isMicrosoftModel,
  modelReferenceClosure,
  readDescriptor,
} from './models'

test.each([
  ['ApplicationSuite/Foundation/AxClass/X.xml', 'Foundation'],
  ['Fleet\\AxClass\\X.xml', 'Fleet'],
  ['ApplicationSuite/Local/AxClass/X.xml', 'ApplicationSuite'],
  ['', ''],
])('%s belongs to the model %s', (path, model) => {
  // The set must hold lower-case names, because only the path's segment is lowered before the
  // lookup.
  expect(elementModelOfFile(path, new Set(['foundation', 'fleet']))).toBe(model)
})

test('a folder that is named after a model of another package belongs to its own', () => {
  const find = createModelFinder(['Fleet/Descriptor/Fleet.xml', 'FleetTests/Descriptor/FleetTests.XML'])
  // The finder knows the pairs "fleet/fleet" and "fleettests/fleettests"; "fleettests/fleet" is
  // neither, so the package folder wins.
  expect(find('FleetTests\\Fleet\\AxClass\\X.xml')).toBe('FleetTests')
  expect(find('fleet/fleet/AxClass/X.xml')).toBe('fleet')
})

// A blank publisher counts as none, so the name decides, and "Fleet" doesn't begin with
// "application".
test.each([
  ['Fleet', 'MICROSOFT Corporation', true],
  ['ApplicationExtras', 'Demo Company', false],
  ['applicationPlatform', null, true],
  ['Fleet', ' ', false],
])('%s of %s: read-only %s', (model, publisher, expected) => {
  expect(isMicrosoftModel(model, publisher)).toBe(expected)
})

test('the reference closure includes all models of each referenced module, transitively', () => {
  const references = [
    {
      model: 'Fleet',
      referenced_module: 'ApplicationSuite',
      referenced_models: ['Foundation', 'SCMControls'],
    },
    { model: 'foundation', referenced_module: 'Platform', referenced_models: ['PlatformModel'] },
    { model: 'PlatformModel', referenced_module: 'ApplicationSuite', referenced_models: ['Foundation'] },
    { model: 'SCMControls', referenced_module: 'NotInstalled', referenced_models: [] },
  ]
  // Sorted because the closure lists models in the order it reaches them. PlatformModel refers
  // back to Foundation, which is already reached, so the cycle ends there.
  expect(modelReferenceClosure(references, 'fleet').sort()).toEqual([
    'Foundation',
    'NotInstalled',
    'PlatformModel',
    'SCMControls',
  ])
})

test('a descriptor is parsed, and the model is named after its file', () => {
  const text = `<?xml version="1.0" encoding="utf-8"?>
<AxModelInfo xmlns:i="http://www.w3.org/2001/XMLSchema-instance">
	<DisplayName>Cars &amp; vans</DisplayName>
	<InternalsVisibleTo xmlns:d2p1="x"><d2p1:string>Other</d2p1:string></InternalsVisibleTo>
	<Layer>14</Layer>
	<ModelModule>FleetPackage</ModelModule>
	<ModuleReferences xmlns:d2p1="x">
		<d2p1:string>ApplicationSuite</d2p1:string>
	</ModuleReferences>
	<Name>Other name</Name>
	<Publisher></Publisher>
	<VersionMajor>1</VersionMajor>
	<VersionRevision>7</VersionRevision>
</AxModelInfo>`
  // Only the last extension is cut from the file name. The absent minor and build numbers are
  // skipped, so 1 and 7 give "1.7", and "Other" stays out because it stands outside
  // ModuleReferences.
  expect(readDescriptor(text, 'Fleet.v1.xml')).toEqual({
    name: 'Fleet.v1',
    module: 'FleetPackage',
    publisher: null,
    layer: '14',
    display_name: 'Cars & vans',
    version: '1.7',
    moduleReferences: ['ApplicationSuite'],
  })
  expect(readDescriptor('<AxClass><Name>X</Name></AxClass>', 'X.xml')).toBeNull()
})
