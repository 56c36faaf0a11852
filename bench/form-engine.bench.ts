// The form designer's engine alone, on a form of 5,000 controls. Drawing and the bridge are measured in the window.

import {
  control,
  dataSource,
  extensionXml,
  formXml,
  open,
  save,
  set,
} from '@tarn-forge/testing/form-fixtures'
import { readMetadata } from '@tarn-forge/xml-metadata'
import { fastestTimes, type Measure } from './figure'

export const measure: Measure = async () => {
  const text = createForm()
  const extension = extensionXml('Demo.Extension', { added: [['Group0', 'String', 'Added']] })
  const session = open(text, extension)
  set(session, 'Field25_50', 'Label', 'Changed')
  const [read, saved] = await fastestTimes(
    () => readMetadata(text),
    () => save(session),
  )
  return [
    {
      name: 'the text to save of an edited form with an extension',
      value: saved!,
      unit: 'ms',
      baseline: { name: 'reading that form', value: read! },
      aim: 4,
    },
  ]
}

function createForm(): string {
  const groups = Array.from({ length: 50 }, (_, group) => {
    const children = Array.from({ length: 99 }, (_, field) =>
      control('String', `Field${group}_${field}`, {
        common: { AutoDeclaration: 'Yes' },
        own: { DataField: `Field${field}`, DataSource: 'Cust' },
      }),
    )
    return control('Group', `Group${group}`, { children })
  })
  // Real forms nest deeply, and the splice compares subtrees on every level above an edit.
  let controls = groups.slice(8)
  for (const [level, sibling] of groups.slice(0, 8).entries()) {
    controls = [sibling, control('Group', `Level${level}`, { children: controls })]
  }
  return formXml(controls, { Pattern: 'DetailsMaster' }, [dataSource('Cust')])
}
