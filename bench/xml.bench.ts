/*
 * Compares the project's metadata reader with a plain XML parser on the sample files, and the
 * writing of one changed method with the reading of the whole class. Samples and the generated
 * class are in memory before the clock starts, so no disk access is timed. Both sides of a
 * comparison go through one call of fastestTimes.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { FAST_XML_PARSER_OPTIONS } from '@tarn-forge/testing/fast-xml-parser-options'
import { readMetadata, writeMetadata } from '@tarn-forge/xml-metadata'
import { XMLParser } from 'fast-xml-parser'
import { fastestTimes, type Measure } from './figure'

export const measure: Measure = async () => {
  const texts = await readSamples()
  // Counts characters, which equal bytes only where the text is ASCII. Times are in milliseconds,
  // hence the factor 1000 below: 3 million characters in 60 ms are 50 MB/s.
  const megabytes = texts.reduce((sum, text) => sum + text.length, 0) / 1e6
  const parser = new XMLParser(FAST_XML_PARSER_OPTIONS)
  const [read, parsed] = await fastestTimes(
    () => texts.map(readMetadata),
    () => texts.map((text) => parser.parse(text)),
  )

  const bigClass = createClass(2e6)
  const record = readMetadata(bigClass)
  // The copy shares all other methods with the record that was read. An index beyond the end would
  // throw, but a method takes about 1000 characters, so 2e6 of them give about 2000 methods.
  const methods = record.methods!.with(700, {
    name: 'method700',
    source: '\n    void method700()\n    {\n    }\n\n',
  })
  const [write, readAgain] = await fastestTimes(
    () => writeMetadata({ ...record, methods }),
    () => readMetadata(bigClass),
  )
  return [
    {
      name: 'reading element files',
      value: (1000 * megabytes) / read!,
      unit: 'MB/s',
      baseline: { name: 'fast-xml-parser alone', value: (1000 * megabytes) / parsed! },
      aim: 0.9,
    },
    {
      name: 'writing one changed method of a 2 MB class',
      value: write!,
      unit: 'ms',
      baseline: { name: 'reading that class', value: readAgain! },
      aim: 2,
    },
  ]
}

async function readSamples(): Promise<string[]> {
  // The path is relative to the working directory, so the benchmark has to start in the folder
  // that contains the samples.
  const files = await readdir('samples', { recursive: true })
  return Promise.all(
    files.filter((file) => file.endsWith('.xml')).map((file) => readFile(join('samples', file), 'utf8')),
  )
}

function createClass(size: number): string {
  const lines =
    '        info(strFmt("%1 < %2 && ready", this.name(), this.total())); // keeps the line\n'.repeat(10)
  const methods: string[] = []
  // The length is added after each push, so there is always a last method to measure. Only the
  // methods count, and the last one may go past the size, so the whole text is slightly longer
  // than asked for.
  for (let length = 0; length < size; length += methods.at(-1)!.length) {
    const name = `method${methods.length}`
    const source = `\n    public void ${name}()\n    {\n${lines}    }\n\n`
    methods.push(
      `\t\t\t<Method>\n\t\t\t\t<Name>${name}</Name>\n\t\t\t\t<Source><![CDATA[${source}]]></Source>\n\t\t\t</Method>\n`,
    )
  }
  return (
    '<?xml version="1.0" encoding="utf-8"?>\n<AxClass xmlns:i="http://www.w3.org/2001/XMLSchema-instance">\n' +
    '\t<Name>Big</Name>\n\t<SourceCode>\n\t\t<Declaration><![CDATA[\npublic class Big\n{\n}\n]]></Declaration>\n' +
    `\t\t<Methods>\n${methods.join('')}\t\t</Methods>\n\t</SourceCode>\n</AxClass>`
  )
}
