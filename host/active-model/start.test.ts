/*
 * Checks which model the service answers with when the active project, the setting and the open
 * metadata folder disagree. Each test starts the service on a host of its own, with a replaceable
 * active project and a folder of two models, and talks to it through requests. Where the answer
 * alone doesn't show what was stored, the settings are read as well.
 */
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { testHost } from '../testing/test-host'
import { type ActiveProjectSlice, startActiveModelService } from './start'

function setUp(settings: Record<string, unknown>) {
  const host = testHost(settings)
  const getActiveProject = vi.fn<() => Promise<ActiveProjectSlice | null>>(async () => null)
  // Fleet and Contoso are the only models here; any other name counts as one that the folder
  // lacks.
  const root = tempFolder({ 'Fleet/Descriptor/Fleet.xml': '', 'Contoso/Descriptor/Contoso.xml': '' })
  startActiveModelService(host, { getActiveProject, getAotRoot: () => root })
  return { ...host, getActiveProject }
}

test('the active project takes precedence, unless its model is missing or it cannot be read', async () => {
  const { request, getActiveProject } = setUp({})
  const project = { name: 'Zoo', relPath: 'p/Zoo.rnrproj', model: ' Fleet ' }
  getActiveProject.mockResolvedValue(project)
  // The answer names the project's model, trimmed, although Contoso was just stored. The later
  // steps show that it was.
  expect(await request('activemodel:set', ' Contoso ')).toEqual({
    activeModel: 'Fleet',
    source: 'project',
    projectName: 'Zoo',
    projectRelPath: 'p/Zoo.rnrproj',
  })
  // A blank model and an unknown one both make the project count as absent.
  for (const model of [' ', 'OfAnotherCustomer']) {
    getActiveProject.mockResolvedValue({ ...project, model })
    expect(await request('activemodel:get')).toEqual({ activeModel: 'Contoso', source: 'setting' })
  }
  getActiveProject.mockRejectedValue(new Error('unreadable'))
  expect(await request('activemodel:get')).toEqual({ activeModel: 'Contoso', source: 'setting' })
})

test('the setting counts only while the open metadata folder has its model', async () => {
  const { request, settings } = setUp({ activeModel: 'OfAnotherCustomer' })
  expect(await request('activemodel:get')).toEqual({ activeModel: null, source: null })
  // The setting is ignored but not deleted, so it can count again once a folder with that model is
  // open.
  expect(settings.load()).toHaveProperty('activeModel')
})

// A blank string is empty once trimmed, and the other two values aren't strings.
test.each([' ', null, 7])('setting %j removes only that key', async (value) => {
  const { request, settings } = setUp({ activeModel: 'Fleet', other: 1 })
  expect(await request('activemodel:set', value)).toEqual({ activeModel: null, source: null })
  expect(settings.load()).not.toHaveProperty('activeModel')
  expect(settings.load().other).toBe(1)
})
