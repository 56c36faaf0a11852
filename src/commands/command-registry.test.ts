/*
 * Checks that the registry rejects bad specs with a clear message, and that `run` reports whether
 * a command ran instead of throwing.
 */
import { expect, test, vi } from 'vitest'
import { type CommandSpec, createCommandRegistry } from './command-registry'

const save: CommandSpec = { id: 'file.save', title: 'Save', run() {} }

test.each([
  [{ ...save, id: '  ' }, 'command registry: spec.id must be a non-empty string'],
  [{ ...save, title: '' }, 'command registry: spec "file.save" needs a non-empty title'],
  [{ id: 'x', title: 'X' } as CommandSpec, 'command registry: spec "x" needs a run() function'],
  [save, 'command registry: duplicate command id "file.save"'],
])('%o is rejected', (spec, reason) => {
  const registry = createCommandRegistry()
  registry.register(save)
  expect(() => registry.register(spec)).toThrow(reason)
  // The list still holds just the first command, so a rejected spec leaves no trace.
  expect(registry.list()).toEqual([save])
})

test.each([
  ['unknown', undefined, false],
  ['enabled', {}, true],
  ['disabled', { enabled: false }, false],
  ['enabled by a predicate', { enabled: () => true }, true],
  ['guarded by a predicate that throws', { enabled: () => broken() }, false],
  ['failing', { run: () => broken() }, false],
])('running a command that is %s', (_description, overrides, ran) => {
  // Keeps errors logged by the failing cases out of the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const registry = createCommandRegistry()
  // The "unknown" case registers nothing.
  if (overrides) registry.register({ ...save, ...overrides })
  expect(registry.run('file.save')).toBe(ran)
})

/**
 * The return type `never` lets this stand in for a predicate as well as for `run`.
 */
function broken(): never {
  throw new Error('broken')
}
