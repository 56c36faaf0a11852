import { expect, test } from 'vitest'
import { isAxClassXml } from './ax-class-xml'

test.each([
  ['<AxClass>', true],
  ['<AxClassExtension xmlns="">', true],
  ['<AxClassic>', false],
  ['<AxTable>', false],
  [`${' '.repeat(4096)}<AxClass>`, false],
])('%s', (xml, expected) => expect(isAxClassXml(xml)).toBe(expected))
