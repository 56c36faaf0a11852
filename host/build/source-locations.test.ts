/*
 * Runs `locateInFiles` on a folder with a single form, with a small function that answers the
 * index lookups and texts read straight from disk. The findings are one with a line, one without
 * and one whose element the index doesn't have, and the result must keep their order.
 */
import { pathToFileURL } from 'node:url'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import type { AotService } from '../aot/aot-service'
import { readTextFile } from '../disk/text-file'
import { runInThisThread } from '../text-tasks/text-tasks'
import { locateInFiles } from './source-locations'

test('locations of the tools become files with the lines of the editor', async () => {
  const root = tempFolder({
    'Fleet/AxForm/Car.xml':
      '<AxForm>\n<SourceCode>\n<Declaration><![CDATA[\nclass Car\n{\n  bad;\n}\n]]></Declaration></SourceCode></AxForm>',
  })
  // The first row has the wrong model and the second the wrong type, so only a query with both
  // leads to the right file.
  const elements = [
    { name: 'Car', type: 'AxForm', model: 'Another' },
    { name: 'car', type: 'AxTable', model: 'Fleet' },
    { name: 'Car', type: 'AxForm', model: 'Fleet' },
  ]
  const aotIndexRequest = async (
    _method: string,
    { queries }: { queries: { name: string; type?: string; model?: string }[] },
  ) => ({
    elements: queries.map(({ name, type, model }) => {
      const found = elements.find(
        (row) =>
          (!type || row.type === type) &&
          (!model || row.model === model) &&
          row.name.toLowerCase() === name.toLowerCase(),
      )
      // A query without a match keeps its place as null, because the rows are paired with the
      // queries by position.
      return found ? { ...found, file_path: `${found.model}/${found.type}/Car.xml` } : null
    }),
  })
  const index = { isReady: () => true, aotIndexRequest: aotIndexRequest as AotService['aotIndexRequest'] }
  const unknown = { file: 'dynamics://Class/Gone', line: 1 }
  const findings = [
    { file: 'dynamics://Form/car/Method/run', line: 3, column: 3, module: 'Fleet' },
    { file: 'dynamics://Form/Car', module: 'Fleet' },
    unknown,
  ]
  const file = pathToFileURL(`${root}/Fleet/AxForm/Car.xml`).href
  expect(await locateInFiles(findings, root, index, runInThisThread, { read: readTextFile })).toEqual([
    { file, line: 6, column: 3, module: 'Fleet' },
    { file, line: undefined, column: undefined, module: 'Fleet' },
    unknown,
  ])
})
