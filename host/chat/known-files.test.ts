import { expect, test } from 'vitest'
import { createKnownFiles } from './known-files'

test('a result that was cut makes only the methods in it known', () => {
  const files = createKnownFiles()
  const edited = '<Name>drive</Name> <Name>park</Name>'
  const methods = (...names: string[]) => ({ methods: names.map((name) => ({ name })) })
  files.noteRead('Car.xml', 'old', JSON.stringify(methods('drive', 'park')), {})
  files.noteRead('Car.xml', edited, JSON.stringify({ ...methods('drive'), cut: 'park was left out' }), {})
  const gapOf = (name: string) => files.findGap('Car.xml', edited, methods(name))
  expect(['Drive', 'park', 'aNewOne'].map(gapOf)).toEqual([null, 'changed', null])

  files.noteRead('Car.xml', edited, JSON.stringify(methods('park')), { methods: ['park'] })
  expect(gapOf('park')).toBeNull()
})
