import { expect, test } from 'vitest'
import lock from '../package-lock.json'

interface Package {
  /** A workspace, which has no version. */
  link?: boolean
  version?: string
  optionalDependencies?: Record<string, string>
}

// npm installs the native binding of a platform only if the lock lists it. An install whose registry lacks a binding
// can drop its entry. Restore it in the form of its siblings; an entry needs no "integrity".
test('the lock lists the native bindings of every platform', () => {
  const packages: [string, Package][] = Object.entries(lock.packages)
  const listed = new Set(
    packages.flatMap(([path, { version }]) => {
      const name = path.split('node_modules/').at(-1)
      return [name, `${name}@${version}`]
    }),
  )
  const isExact = (version: string) => /^\d/.test(version)
  const wanted = packages.flatMap(([, { optionalDependencies = {} }]) =>
    Object.entries(optionalDependencies).map(([name, version]) =>
      isExact(version) ? `${name}@${version}` : name,
    ),
  )
  expect(wanted.filter((binding) => !listed.has(binding))).toEqual([])
})
