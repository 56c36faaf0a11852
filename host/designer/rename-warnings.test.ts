import { open, run } from '@tarn-forge/testing/form-fixtures'
import { makeFormRemoveNodeCommand } from '@tarn-forge/xml-metadata/designer/form/index'
import { expect, test } from 'vitest'
import { createRenameWarnings } from './rename-warnings'

test('code that was deleted with its data source is no use of it', async () => {
  const method = (name: string) => `<Methods><Method><Name>${name}</Name><Source /></Method></Methods>`
  const session = open(
    `<AxForm><Name>F</Name><SourceCode>${method('init')}<DataSources><DataSource><Name>Main</Name>${method('active')}
     </DataSource></DataSources></SourceCode><DataSources><AxFormDataSource><Name>Main</Name></AxFormDataSource></DataSources>
     <Design><Style>Auto</Style></Design></AxForm>`,
  )
  const use = (type: string, ...methods: string[]) => ({ type, name: 'F', methods })
  const uses = [use('AxForm', 'init', 'active'), use('AxClass', 'active'), use('AxForm', 'active')]
  const warnings = createRenameWarnings(
    session,
    'F',
    () => 'dataSource',
    async () => ({ uses, partial: false }),
  )
  run(session, makeFormRemoveNodeCommand(session, 'ds0'))
  await warnings.lookUp()
  const message = 'Data source "Main" was deleted, but is still used by Form F (init), Class F (active).'
  expect(warnings.issues()).toMatchObject([{ message }])
})

test('an answer from an incomplete index says so, and is asked again', async () => {
  const session = open(
    `<AxForm><Name>F</Name><DataSources><AxFormDataSource><Name>Main</Name></AxFormDataSource></DataSources>
     <Design><Style>Auto</Style></Design></AxForm>`,
  )
  const answers = [
    { uses: [], partial: true },
    { uses: [{ type: 'AxClass', name: 'A', methods: [] }], partial: true },
    { uses: [], partial: false },
  ]
  const warnings = createRenameWarnings(
    session,
    'F',
    () => 'dataSource',
    async () => answers.shift()!,
  )
  run(session, makeFormRemoveNodeCommand(session, 'ds0'))
  const messages: string[][] = []
  const changes: boolean[] = []
  for (let check = 0; check < 4; check++) {
    changes.push(await warnings.recheck())
    messages.push(warnings.issues().map(({ message }) => message))
  }
  const incomplete = "the index isn't complete yet."
  expect(messages).toEqual([
    [`Data source "Main" may still be used elsewhere: ${incomplete}`],
    [`Data source "Main" was deleted, but is still used by Class A, and maybe others: ${incomplete}`],
    [],
    [],
  ])
  expect(changes).toEqual([true, true, true, false])
})
