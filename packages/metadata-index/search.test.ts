/*
 * Runs searches and listings against real files in temporary folders and a real index, so parsing,
 * indexing and querying are tested together. Small builders make metadata XML with fixed line
 * breaks, and the expected line numbers depend on that layout. Most tests index a folder first and
 * compare labels or whole results. Some then change files on disk, with or without indexing them
 * again, to tell what comes from the index from what is read at search time. The order of results
 * matters unless a test sorts them.
 */
import { mkdirSync, readFileSync, unlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test, vi } from 'vitest'
import { indexFiles, indexFolderTiered } from './indexing'
import { discoverTests, findEventHandlers, listElementDelegates, listElements, suggestNames } from './queries'
import type { MetadataSearchHit } from './rows'
import { searchMetadata } from './search'
import { candidateFilesForSourceWord, searchSources } from './search-files'
import { sourceQueries } from './source-queries'
import { openIndex } from './store'

/**
 * The line breaks are part of the contract: the source starts three lines below `<Method>`, and a
 * source of one line makes a method of six lines. Changing them shifts the line numbers expected
 * further down.
 */
const method = (name: string, source: string) =>
  `<Method>\n<Name>${name}</Name>\n<Source><![CDATA[\n${source}\n]]></Source>\n</Method>`
const element = (type: string, name: string, content = '') => ({
  [`Suite/Foundation/${type}/${name}.xml`]: `<${type}>\n<Name>${name}</Name>\n${content}\n</${type}>`,
})

/**
 * Many samples are near misses for some query. `myXvar` would match `my_var` if `_` were a
 * wildcard, `CustTable2` contains the value `CustTable`, and `Insert` is both an enum value and a
 * method name. `CustTable` has an empty `<Label>` while `VendTable` has none. A new sample can add
 * hits to the lists expected below.
 */
const FILES = {
  'Suite/Descriptor/Foundation.xml':
    '<AxModelInfo><DisplayName>Application Suite</DisplayName><ModelModule>Suite</ModelModule></AxModelInfo>',
  ...element(
    'AxTable',
    'CustTable',
    `<SourceCode><Methods>
      ${method('insert', 'public void insert()\n{\n    ttsbegin;\n    super();\n}')}
      ${method('find', 'static CustTable find(str _id)\n{\n    return null; // 100% of _ids\n}')}
    </Methods></SourceCode>
    <TableGroup>Main</TableGroup><Label></Label>
    <Fields>
      <AxTableField><Name>AccountNum</Name><AllowEdit>No</AllowEdit><Mandatory>Yes</Mandatory></AxTableField>
      <AxTableField><Name>Blocked</Name><Mandatory>Yes</Mandatory></AxTableField>
    </Fields>`,
  ),
  ...element(
    'AxTable',
    'VendTable',
    `<SourceCode><Methods>${method('doInsert', 'void doInsert() { ttsBegin; my_var = 1; }')}</Methods></SourceCode>
    <TableGroup>Main</TableGroup>`,
  ),
  ...element('AxTableExtension', 'CustTable.Fleet'),
  ...element(
    'AxClass',
    'CustPost',
    `<SourceCode><Declaration><![CDATA[class CustPost { int myXvar; }]]></Declaration><Methods>
      ${method('insert', 'void insert() { this.post(return, null); info("@SYS1"); }')}
      ${method('posted', 'delegate void posted(CustTable _cust, int _count)')}
    </Methods></SourceCode>`,
  ),
  ...element('AxEnum', 'Status', '<EnumValues><AxEnumValue><Name>Insert</Name></AxEnumValue></EnumValues>'),
  ...element('AxMenuItemDisplay', 'CustTable', '<Object>CustTable</Object>'),
  ...element('AxMacroDictionary', 'Limits', '<Source><![CDATA[#define.Max(7)]]></Source>'),
  ...element('AxMenuItemDisplay', 'CustAll', '<Object>CustTable2</Object>'),
}

async function openSamples(files: Record<string, string> = FILES) {
  const root = tempFolder(files)
  const index = openIndex()
  // The index knows the files as they are now. Tests that write to `root` later call `indexFiles`
  // themselves, or leave it out to search with an outdated index.
  await indexFolderTiered(index, root)
  return { root, index }
}

/**
 * Drops the `Ax` of the type, so the method `insert` of an `AxTable` becomes `Table CustTable ›
 * insert`.
 */
const label = ({ element, subelement }: MetadataSearchHit) =>
  `${element.type.slice(2)} ${element.name}${subelement ? ` › ${subelement.name}` : ''}`

test("among names that contain the text, those of the user's own models come first", async () => {
  const { index } = await openSamples({
    'Suite/Descriptor/Suite.xml': '<AxModelInfo><Publisher>Microsoft Corporation</Publisher></AxModelInfo>',
    'Fleet/Descriptor/Fleet.xml': '<AxModelInfo><Publisher>Contoso</Publisher></AxModelInfo>',
    'Suite/Suite/AxClass/CarTest.xml': '<AxClass><Name>CarTest</Name></AxClass>',
    'Suite/Suite/AxClass/Tests.xml': '<AxClass><Name>Tests</Name></AxClass>',
    'Fleet/Fleet/AxClass/VanTest.xml': '<AxClass><Name>VanTest</Name></AxClass>',
  })
  // `Tests` starts with the text, which outranks ownership. The other two only contain it, so
  // there the user's model decides and `VanTest` precedes `CarTest`, against the alphabet.
  expect(searchMetadata(index, 'test').map(label)).toEqual(['Class Tests', 'Class VanTest', 'Class CarTest'])
})

// One query each for code, properties and names of parts, because each kind of search has to keep
// this order.
test.each(['code:ttsbegin', 'property:Abstract=Yes', 'type:method name:run'])(
  "%s lists the user's own models first, also after a save",
  async (query) => {
    // Both models get the same XML, so the hits differ only in their model and nothing but
    // ownership can explain the order.
    const classXml = `<AxClass><Name>Car</Name><Abstract>Yes</Abstract><SourceCode><Methods>${method('run', 'void run() { ttsbegin; }')}</Methods></SourceCode></AxClass>`
    const own = 'Fleet/Fleet/AxClass/Own.xml'
    const { index, root } = await openSamples({
      'Suite/Descriptor/Suite.xml': '<AxModelInfo><Publisher>Microsoft Corporation</Publisher></AxModelInfo>',
      'Fleet/Descriptor/Fleet.xml': '<AxModelInfo><Publisher>Contoso</Publisher></AxModelInfo>',
      'Suite/Suite/AxClass/Car.xml': classXml,
    })
    // Only the descriptor of `Fleet` has been written so far, so the class folder must be created
    // before the file.
    mkdirSync(dirname(join(root, own)), { recursive: true })
    writeFileSync(join(root, own), classXml)
    // The user's file enters the index last. Sorting by row id alone would put `Suite` first,
    // which is why `elementsWhere` queries the user's own models in a separate first pass.
    await indexFiles(index, root, [own])
    expect(searchMetadata(index, query).map(({ element }) => element.model)).toEqual(['Fleet', 'Suite'])
  },
)

test.each<[string, string[]]>([
  ['custtable', ['Table CustTable', 'MenuItemDisplay CustTable', 'TableExtension CustTable.Fleet']],
  ['Table.Fl', ['TableExtension CustTable.Fleet']],
  ['name:vend,status', ['Enum Status', 'Table VendTable']],
  ['name:CustTable type:AxTable model:Foundation', ['Table CustTable']],
  ['type:table,method name:insert', ['Table CustTable › insert', 'Table VendTable › doInsert']],
  ['type:method name:post', ['Class CustPost › posted']],
  ['type:value', ['Enum Status › Insert']],
  ['VendTable insert', ['Table VendTable › doInsert']],
  ['type:menuitem cust', ['MenuItemDisplay CustAll', 'MenuItemDisplay CustTable']],
  ['type:nothing', []],
  ['name: custtable type: AxTable model: type:table', ['Table CustTable']],
  ['model:"application suite" type:enum', ['Enum Status']],
  ['model:Other type:enum', []],
  ['property:TableGroup=Main', ['Table CustTable', 'Table VendTable']],
  ['property:Mandatory=yes,AllowEdit=No', ['Table CustTable › AccountNum']],
  ['property:mandatory type:field block', ['Table CustTable › Blocked']],
  ['type:AxMenuItemDisplay property:Object=CustTable', ['MenuItemDisplay CustTable']],
  ['code:ttsbegin property:TableGroup=Other', []],
  ['code:insert property:Mandatory=Yes', ['Table CustTable › insert']],
  ['code:"ttsbegin"', ['Table CustTable › insert', 'Table VendTable › doInsert']],
  ['code:ttsb name:vend', ['Table VendTable › doInsert']],
  ['code:"return null"', ['Table CustTable › find']],
  ['code:"100% of _ids"', ['Table CustTable › find']],
  ['code:my_var', ['Table VendTable › doInsert']],
  ['code:count', ['Class CustPost › posted']],
  ['code:CustPost', ['Class CustPost']],
  ['code:#define', ['MacroDictionary Limits']],
  ['code:tsb', ['Table CustTable › insert', 'Table VendTable › doInsert']],
  ['code:"turn nul"', ['Table CustTable › find']],
  ['code:"(r"', ['Class CustPost › insert']],
  ['code:"= 1" code:"="', ['Table VendTable › doInsert']],
  ['code:"info("@SYS1");" name:Post', ['Class CustPost › insert']],
  ['code:"info("@SYS1"" type:class', ['Class CustPost › insert']],
  ['code:info("@SYS1")', ['Class CustPost › insert']],
  ['code:"info("@SYS', ['Class CustPost › insert']],
  ['code:"%"', ['Table CustTable › find']],
  ['code:tsbeg code:y_va', ['Table VendTable › doInsert']],
  ['%', []],
  ['name:"', []],
])('%s finds %j', async (query, expected) => {
  const { index, root } = await openSamples()
  const hits = searchMetadata(index, query)
  expect(hits.map(label)).toEqual(expected)
  for (const { filePath, line, snippet, subelement, element } of hits) {
    // Hits count lines from 1, the array from 0.
    const text = readFileSync(join(root, filePath), 'utf8').split('\n')[line! - 1]
    // Checks the reported line against the file. A property snippet such as `Mandatory=Yes,
    // AllowEdit=No` becomes `<Mandatory>Yes`: only the first property is compared, because the hit
    // has the line of that one. Code snippets are cut at their first comma too, which still leaves
    // a text the line must contain. Hits without a snippet must point to the line with the name.
    expect(text).toContain(snippet?.replace(/^(\w+)=/, '<$1>').split(',')[0] ?? (subelement ?? element).name)
  }
})

// `CustTable` matches through its empty `<Label>`, the others because they lack one and their type
// can have it. Classes, macros and table extensions lack it too but aren't expected, since
// `canHaveChild` has to rule them out. With `type:field`, the missing label is looked for in the
// fields instead of the table.
test.each<[string, string[]]>([
  [
    'property:Label=',
    [
      'Enum Status',
      'MenuItemDisplay CustAll',
      'MenuItemDisplay CustTable',
      'Table CustTable',
      'Table VendTable',
    ],
  ],
  ['property:Label= type:table name:cust', ['Table CustTable']],
  ['type:field property:Label=,Mandatory=Yes', ['Table CustTable › AccountNum', 'Table CustTable › Blocked']],
  [
    'code:ttsbegin property:Label=,TableGroup=Main',
    ['Table CustTable › insert', 'Table VendTable › doInsert'],
  ],
])('an empty property can also be missing where the type can have it: %s', async (query, expected) => {
  const { index } = await openSamples()
  // Sorted on both sides, because the property search yields elements without the property before
  // those that have it.
  expect(searchMetadata(index, query).map(label).sort()).toEqual(expected.sort())
})

test('every substring of a source is found', async () => {
  // Mixes line breaks, a tab, quotes, symbols and letters outside ASCII. The `Σ` is there for its
  // lower case, which depends on its position: `ΟΔΟΣ` ends in `ς`, but the same letters within
  // `ΟΔΟΣΑ` give `σ`. A search that lowercases the text and the source separately has to cope with
  // that.
  const source = 'if (!ret) {\r\n\n next insert(a_1,\t"Größe – ΟΔΟΣΑ"); x=myVeryLongTableName.Id++; }'
  const { index } = await openSamples(element('AxClass', 'Odd', method('run', source)))
  const missed: string[] = []
  for (let start = 0; start < source.length; start++) {
    // The limit of 25 characters keeps the number of searches proportional to the length of the
    // source.
    for (let end = start + 1; end <= Math.min(source.length, start + 25); end++) {
      const text = source.slice(start, end)
      // Texts of whitespace alone are skipped. Misses are collected rather than asserted one by
      // one, so that a failure shows all of them.
      if (text.trim() && searchSources(index, text, { limit: 1 }).length === 0) missed.push(text)
    }
  }
  expect(missed).toEqual([])
})

test('words next to the start or end of a source are found whole', async () => {
  const sources = ['Car first() {} // end', 'Van second() {}']
  // Doesn't use `method`, which would put line breaks around each source. Here `end` and `Van`
  // touch the borders of their sources, and joining the two without a separator would turn them
  // into the single word `endVan`.
  const methods = sources.map((source) => `<Method><Source><![CDATA[${source}]]></Source></Method>`)
  const { index } = await openSamples(
    element('AxClass', 'Tight', `<SourceCode><Methods>${methods.join('')}</Methods></SourceCode>`),
  )
  for (const word of ['end', 'Van']) expect(candidateFilesForSourceWord(index, word, 9)).toHaveLength(1)
})

// Each row has the text, sources that contain it, and sources with much the same words in another
// order, spacing or context. `doNext insert()` matches `next insert(` because a match may start
// within a word and ignores case.
test.each([
  [
    'next insert(',
    ['doNext insert()'],
    ['next; insert()', 'void insert() { next a; }', 'next insert;', 'next\ninsert()'],
  ],
  ['if (!ret)', ['endif (!ret)'], ['if (ret)', 'if(!ret)', 'if (!retry)', 'while (!ret) if (a)']],
  ['Table.ins', ['custTable.insert()'], ['line.insert(table)', 'tables.insert()']],
])('a search for %s reads no file with only similar code', async (text, matching, similar) => {
  const sources = [...matching, ...similar]
  const files = sources.map((source, n) => element('AxClass', `Class${n}`, method('run', source)))
  const { index } = await openSamples(Object.assign({}, ...files))
  // Runs the index queries directly, without reading files. The set counts a row once even if
  // several queries return it.
  const candidates = new Set(
    [...sourceQueries(index, [text])].flatMap(({ sql, values }) =>
      index.db.prepare(`SELECT rowid FROM source_words WHERE ${sql}`).pluck().all(values),
    ),
  )
  // This is the stricter check: the similar sources must already be excluded by the index. The
  // search result alone would also be right if they were read and then rejected.
  expect(candidates.size).toBe(matching.length)
  expect(searchSources(index, text).map(({ snippet }) => snippet)).toEqual(matching)
})

test('hits in a large file have the right lines, also after the file has changed', async () => {
  const numbers = Array.from({ length: 100 }, (_, number) => number)
  // `ä` is one character in a string but two bytes in UTF-8. If offsets of one kind were used as
  // the other, the error would grow by 1000 with every method.
  const methods = numbers.map((number) => method(`m${number}`, `// ${'ä'.repeat(1000)}\nneedle(${number});`))
  const content = `\ufeff<AxClass>\n<SourceCode><Methods>${methods.join('\n')}</Methods></SourceCode></AxClass>`
  const path = 'A/A/AxClass/Large.xml'
  const { index, root } = await openSamples({ [path]: content })
  const found = () => searchSources(index, 'needle(').map(({ methodName, line }) => [methodName, line])
  expect(found()).toEqual(numbers.map((number) => [`m${number}`, 6 + 7 * number]))
  expect(candidateFilesForSourceWord(index, 'needle', 9)).toEqual([path])

  // Given a string, `replace` changes only the first line break, so everything after it moves down
  // by one line. The index isn't updated yet, and the lines must still be those on disk.
  writeFileSync(join(root, path), content.replace('\n', '\n\n'))
  const moved = numbers.map((number) => [`m${number}`, 7 + 7 * number])
  expect(found()).toEqual(moved)
  indexFiles(index, root, [path])
  expect(found()).toEqual(moved)
})

test('a search without further hits times out and returns the hits so far', async () => {
  // The index can't distinguish values that differ only in symbols, so every file is a candidate.
  const labels = ['a.b', ...Array<string>(9).fill('a-b')]
  // `Edt0` has the only matching value and is followed by nine candidates that are read in vain,
  // enough for the timeout to expire after the first hit.
  const files = labels.map((label, n) => element('AxEdt', `Edt${n}`, `<Label>${label}</Label>`))
  const { index } = await openSamples(Object.assign({}, ...files))
  let now = 0
  // Each reading of the clock advances it by a second. A timeout started at 1000 ends at 4000: the
  // checks at 2000, 3000 and 4000 pass, and the one at 5000 throws. The clock is replaced only
  // after indexing, so that isn't affected.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 1000))
  onTestFinished(() => clock.mockRestore())
  // The hit found before the timeout must travel with the error, or the caller would lose it.
  expect(() => searchMetadata(index, 'property:Label=a.b')).toThrow(
    expect.objectContaining({
      message: expect.stringContaining('nothing more was found'),
      hits: [expect.objectContaining({ snippet: 'Label=a.b' })],
    }),
  )
})

test('a hit reports its kind and location', async () => {
  const { index } = await openSamples()
  expect(searchMetadata(index, 'code:super', { limit: 1 })).toEqual([
    {
      via: 'code',
      element: { name: 'CustTable', type: 'AxTable', model: 'Foundation' },
      subelement: { name: 'insert', type: 'Method' },
      snippet: 'super();',
      aotPath: 'Foundation/AxTable/CustTable/insert',
      filePath: 'Suite/Foundation/AxTable/CustTable.xml',
      line: 10,
    },
  ])
})

test('results reflect changes on disk that are not indexed yet', async () => {
  const { index, root } = await openSamples()
  unlinkSync(join(root, 'Suite/Foundation/AxTable/VendTable.xml'))
  writeFileSync(
    join(root, 'Suite/Foundation/AxTable/CustTable.xml'),
    '<AxTable><Name>CustTable</Name></AxTable>',
  )
  // The index still lists both tables as candidates. The deleted file has to be skipped without an
  // error, and the rewritten one no longer contains the text or the property.
  expect(searchMetadata(index, 'code:ttsbegin')).toEqual([])
  expect(searchMetadata(index, 'property:TableGroup=Main')).toEqual([])
})

test('exact names come first, however many others contain them, and can be filtered by type', async () => {
  // Far more names than the limit of 6, so exact matches would be cut off if they were ranked
  // after the limit is applied.
  const others = Array.from({ length: 60 }, (_, n) => element('AxEdt', `ATax${n}`))
  const taxes = ['AxForm', 'AxTable', 'AxMenuItemDisplay', 'AxClass'].map((type) => element(type, 'Tax'))
  const { index } = await openSamples(Object.assign(element('AxEdt', 'TaxCode'), ...others, ...taxes))
  const found = listElements(index, { search: 'tax', limit: 6 }).map(({ type, name }) => `${type} ${name}`)
  // The four exact names come first, then `TaxCode`, which starts with the text, then those that
  // merely contain it. Places 3 and 4 are left unchecked.
  expect(found.slice(0, 2)).toEqual(['AxClass Tax', 'AxTable Tax'])
  expect(found.slice(4)).toEqual(['AxEdt TaxCode', 'AxEdt ATax0'])
  expect(listElements(index, { search: 'tax', type: 'AxForm' })).toMatchObject([{ type: 'AxForm' }])
  // Continues the same order from the fourth exact name, so pages neither overlap nor leave gaps.
  expect(listElements(index, { search: 'tax', limit: 3, offset: 3 }).map(({ name }) => name)).toEqual([
    'Tax',
    'TaxCode',
    'ATax0',
  ])
  // As a wildcard, `_` would match the `a` of `Tax`.
  expect(listElements(index, { search: 'T_x' })).toEqual([])
})

test('sources are found by text, and files by whole words', async () => {
  const { index } = await openSamples()
  expect(searchSources(index, 'TTSBEGIN;', { model: 'foundation', limit: 1 })).toEqual([
    {
      methodName: 'insert',
      filePath: 'Suite/Foundation/AxTable/CustTable.xml',
      line: 9,
      snippet: 'ttsbegin;',
    },
  ])
  expect(candidateFilesForSourceWord(index, 'my_var', 9)).toEqual(['Suite/Foundation/AxTable/VendTable.xml'])
  // The underscore belongs to the word, so `my` is only a part of `my_var` and no whole word.
  expect(candidateFilesForSourceWord(index, 'my', 9)).toEqual([])
  // Quotes and `OR` in the word must be taken as text, not as operators of the full-text query.
  expect(candidateFilesForSourceWord(index, 'a" OR "b', 9)).toEqual([])
})

test('delegates, event handlers and tests are found', async () => {
  const { index, root } = await openSamples()
  expect(listElementDelegates(index, 'custpost')).toEqual([
    {
      name: 'posted',
      isStatic: false,
      signature: 'delegate void posted(CustTable _cust, int _count)',
      params: [
        { type: 'CustTable', name: '_cust' },
        { type: 'int', name: '_count' },
      ],
    },
  ])
  // `BaseTest` has no test of its own, only `setUp`. `Checks` overrides `checks` in another case
  // and without the attribute, yet is expected as a test through the attribute of the method it
  // overrides.
  const classes: Record<string, string> = {
    Handlers: method(
      'onInsert',
      '[DataEventHandler(tableStr(CustTable), DataEventType::Inserted)]\nvoid onInsert()',
    ),
    BaseTest: method('setUp', 'void setUp()'),
    CustTest: method('testFind', 'void testFind()') + method('checks', '[SysTestMethod]\nvoid checks()'),
    DerivedTest: method('Checks', 'void Checks()'),
    EmptyTest: '',
    AbstractTest: method('testNothing', 'void testNothing()'),
  }
  // `basetest` differs in case from the class it names, so the chain up to `SysTestCase` holds
  // only if names are compared without case.
  const bases: Record<string, string> = {
    Handlers: '',
    BaseTest: 'extends SysTestCase',
    CustTest: 'extends basetest',
    DerivedTest: 'extends CustTest',
    EmptyTest: 'extends DerivedTest',
    AbstractTest: 'extends SysTestCase',
  }
  for (const [name, methods] of Object.entries(classes)) {
    // `AbstractTest` has a test method and the right base class, so only `abstract` keeps it out
    // of the result. The attribute on the line before must not hide that modifier.
    const modifier = name.startsWith('Abstract') ? '[SysTestTarget(classStr(Car))]\npublic abstract ' : ''
    const declaration = `<Declaration><![CDATA[${modifier}class ${name} ${bases[name]} {}]]></Declaration>`
    const [[path, text]] = Object.entries(
      element('AxClass', name, `<SourceCode>${declaration}<Methods>${methods}</Methods></SourceCode>`),
    ) as [[string, string]]
    writeFileSync(join(root, path), text)
    indexFiles(index, root, [path])
  }
  const query = { attribute: 'DataEventHandler', target: 'CUSTTABLE' }
  const handler = { methodName: 'onInsert', filePath: 'Suite/Foundation/AxClass/Handlers.xml', line: 3 }
  expect(findEventHandlers(index, { ...query, event: 'inserted' })).toEqual([handler])
  expect(findEventHandlers(index, { ...query, event: 'Deleted' })).toEqual([])
  // Inherited tests are listed under each derived class with the `filePath` of the class that
  // declares them. A class's own methods have none, and an overridden one appears once, as in
  // `DerivedTest`.
  expect(discoverTests(index)).toEqual({
    classes: [
      {
        model: 'Foundation',
        name: 'CustTest',
        filePath: 'Suite/Foundation/AxClass/CustTest.xml',
        baseClass: 'basetest',
        methods: [
          { name: 'testFind', line: 3, viaAttribute: false },
          { name: 'checks', line: 8, viaAttribute: true },
        ],
      },
      {
        model: 'Foundation',
        name: 'DerivedTest',
        filePath: 'Suite/Foundation/AxClass/DerivedTest.xml',
        baseClass: 'CustTest',
        methods: [
          { name: 'Checks', line: 3, viaAttribute: true },
          {
            name: 'testFind',
            line: 3,
            viaAttribute: false,
            filePath: 'Suite/Foundation/AxClass/CustTest.xml',
          },
        ],
      },
      {
        model: 'Foundation',
        name: 'EmptyTest',
        filePath: 'Suite/Foundation/AxClass/EmptyTest.xml',
        baseClass: 'DerivedTest',
        methods: [
          {
            name: 'Checks',
            line: 3,
            viaAttribute: true,
            filePath: 'Suite/Foundation/AxClass/DerivedTest.xml',
          },
          {
            name: 'testFind',
            line: 3,
            viaAttribute: false,
            filePath: 'Suite/Foundation/AxClass/CustTest.xml',
          },
        ],
      },
    ],
    truncated: false,
  })
})

test("a limited list of tests begins with those in the user's own models", async () => {
  const testXml = (name: string) =>
    `<AxClass><Name>${name}</Name><SourceCode><Declaration><![CDATA[class ${name} extends SysTestCase {}]]></Declaration>
    <Methods>${method('testRun', 'void testRun() {}')}</Methods></SourceCode></AxClass>`
  const { index } = await openSamples({
    'Suite/Descriptor/Suite.xml': '<AxModelInfo><Publisher>Microsoft Corporation</Publisher></AxModelInfo>',
    'Zoo/Descriptor/Zoo.xml': '<AxModelInfo><Publisher>Contoso</Publisher></AxModelInfo>',
    'Suite/Suite/AxClass/CarTest.xml': testXml('CarTest'),
    'Zoo/Zoo/AxClass/VanTest.xml': testXml('VanTest'),
  })
  // `Zoo` and `VanTest` come last by name, so only ownership can put them first. `truncated`
  // reports that `CarTest` was left out by the limit.
  const { classes, truncated } = discoverTests(index, { limit: 1 })
  expect([classes.map(({ name }) => name), truncated]).toEqual([['VanTest'], true])
})

test('a name is suggested once for each type that has it', async () => {
  const types = ['AxTable', 'AxMenuItemDisplay']
  const names = suggestNames((await openSamples()).index, { types, search: 'custtable', byType: true })
  // The table and the menu item share a name and must stay separate, in the order of the requested
  // types.
  expect(names.map(({ name, type }) => [name, type])).toEqual(types.map((type) => ['CustTable', type]))
})

// Without `byType`, `CustTable` appears once although both types have it. With `of`, the members
// of an element are suggested: those of a table are its fields, not its methods, unless `member`
// asks for another kind. Delegates count as methods too, so `posted` is in both lists.
test.each([
  [{ types: ['AxMenuItemDisplay', 'AxTable'], search: 'cust' }, ['CustAll', 'CustTable']],
  [{ types: ['AxTable'], search: 'table' }, ['CustTable', 'VendTable']],
  [{ types: ['AxClass'], search: '%' }, []],
  [{ of: 'custtable' }, ['AccountNum', 'Blocked']],
  [{ of: 'CustTable', search: 'ock' }, ['Blocked']],
  [{ of: 'CustPost', member: 'method' as const }, ['insert', 'posted']],
  [{ of: 'CustPost', member: 'delegate' as const }, ['posted']],
])('the names suggested for %o', async (query, expected) => {
  expect(suggestNames((await openSamples()).index, query).map(({ name }) => name)).toEqual(expected)
})
