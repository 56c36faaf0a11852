import { expect, test, vi } from 'vitest'
import { type CommandSpec, createCommandRegistry } from './command-registry'

const save: CommandSpec = { id: 'file.save', title: 'Save', run() {} }

test.each([
  [{ ...save, id: '  ' }, 'command registry: spec.id must be a non-empty string'],
  [{ ...save, title: '' }, 'command registry: spec "file.save" needs a non-empty title'],
  [{ id: 'x', title: 'X' } as CommandSpec, 'command registry: spec "x" needs a run() function'],
  [save, 'command registry: duplicate command id "file.save"'],
])('%o is refused', (spec, reason) => {
  const registry = createCommandRegistry()
  registry.register(save)
  expect(() => registry.register(spec)).toThrow(reason)
  expect(registry.list()).toEqual([save])
})

test('listeners hear of every change once', () => {
  const registry = createCommandRegistry()
  const heard = vi.fn()
  registry.onDidChange(heard)
  const unregister = registry.register(save)
  unregister()
  unregister()
  expect(heard).toHaveBeenCalledTimes(2)
})

test.each([
  ['unknown', undefined, false],
  ['enabled', {}, true],
  ['disabled', { enabled: false }, false],
  ['enabled for now', { enabled: () => true }, true],
  ['unable to tell', { enabled: () => broken() }, false],
  ['failing', { run: () => broken() }, false],
])('running a command that is %s', (_what, more, ran) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const registry = createCommandRegistry()
  if (more) registry.register({ ...save, ...more })
  expect(registry.run('file.save')).toBe(ran)
})

function broken(): never {
  throw new Error('broken')
}
