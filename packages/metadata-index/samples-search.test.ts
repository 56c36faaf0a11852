/*
 * Checks the search against a plain scan. It indexes a metadata folder, pulls declarations and
 * method bodies out of the same XML files with regular expressions, then cuts search texts from
 * their lines and expects both ways to find the same places. A last loop searches for file names
 * and expects the element itself first.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { expect, test } from 'vitest'
import { indexFolderTiered } from './indexing'
import { searchMetadata } from './search'
import { openIndex } from './store'

const SAMPLES = resolve('samples')
/** `XPP_SEARCH_ROOT` names a larger metadata folder to check instead. */
const root = process.env.XPP_SEARCH_ROOT ?? SAMPLES
const SEARCHES = 500
const METHOD = /<Method>\s*<Name>([^<]*)<\/Name>\s*<Source><!\[CDATA\[([\s\S]*?)\]\]>/g
const DECLARATION = /<Declaration><!\[CDATA\[([\s\S]*?)\]\]>/

test('searches find what a plain scan of the files finds, and exact names first', {
  timeout: 600_000,
}, async () => {
  const index = openIndex()
  await indexFolderTiered(index, root)
  const paths = readdirSync(root, { recursive: true, encoding: 'utf8' }).filter((path) =>
    /[\\/]Ax\w+[\\/][^\\/]+\.xml$/.test(path),
  )
  const sources = paths.flatMap((path) => {
    const file = path.replaceAll('\\', '/')
    const text = readFileSync(join(root, path), 'utf8')
    const declaration = DECLARATION.exec(text)?.[1]
    // The space after a declaration's path matters, because a hit without a subelement becomes the
    // path, a space and an empty name.
    return [
      ...(declaration ? [{ place: `${file} `, text: declaration }] : []),
      ...[...text.matchAll(METHOD)].map(([, name, source]) => ({ place: `${file} ${name}`, text: source! })),
    ]
  })
  // At least five characters after trimming keep `line.length - 3` above zero for the modulo
  // below.
  const lines = sources.flatMap(({ text }) => text.split(/\r?\n/)).filter((line) => line.trim().length > 4)
  const withQuotes = lines.filter((line) => line.includes('"'))
  const lowerCase = sources.map(({ place, text }) => ({ place, text: text.toLowerCase() }))

  // Spread evenly instead of randomly, so that a failure can be repeated.
  for (let i = 0; i < SEARCHES; i++) {
    const pool = i % 3 === 0 ? withQuotes : lines
    const line = pool[(i * 7919) % pool.length]!.trim()
    // Leaves at least four characters to cut from: a trimmed line of 10 allows 0 to 6, and i = 3
    // gives 93 % 7 = 2.
    const start = (i * 31) % (line.length - 3)
    const text = line.slice(start, start + 4 + (i % 40)).trim()
    const hits = searchMetadata(index, `code:"${text}"`, { limit: Number.POSITIVE_INFINITY })
    const found = hits.map(({ filePath, subelement }) => `${filePath} ${subelement?.name ?? ''}`)
    const expected = lowerCase.filter((source) => source.text.includes(text.toLowerCase()))
    // Sorting keeps duplicates, so a method that contains the text twice must still give one hit.
    expect(found.sort(), text).toEqual(expected.map(({ place }) => place).sort())
  }
  for (let i = 0; i < 50; i++) {
    const name = basename(paths[(i * 7919) % paths.length]!, '.xml')
    const [first] = searchMetadata(index, name, { limit: 1 })
    expect(first).toMatchObject({ element: { name } })
    expect(first).not.toHaveProperty('subelement')
  }
})
