/*
 * Runs the three event requests through a test page against a fake index. The index either answers
 * with a fixed object or rejects, which shows what each request still returns when there is no
 * index. Signature requests never touch it, so their tests use a page without responses.
 */
import { TABLE_EVENTS } from '@tarn-forge/scaffolding'
import { expect, test } from 'vitest'
import type { AotService } from '../aot/aot-service'
import { testPage } from '../testing/test-page'
import { startEventsService } from './start'

const delegates = [{ name: 'priced', signature: 'priced(Amount _amount)', params: [] }]
const hits = [{ methodName: 'onPriced', filePath: 'Fleet/Fleet/AxClass/Handlers.xml', line: 12 }]

/**
 * Without `responses` the index rejects every question. `asked` collects the argument list of each
 * call, including those that fail.
 */
function page(responses?: object) {
  const { router, request } = testPage()
  const asked: unknown[] = []
  const aotIndexRequest = async (...question: unknown[]) => {
    asked.push(question)
    if (!responses) throw new Error('index not ready')
    return responses
  }
  startEventsService({ router }, { aotIndexRequest: aotIndexRequest as AotService['aotIndexRequest'] })
  return { request, asked }
}

test.each([
  ['AxTable', 'table', TABLE_EVENTS],
  ['AxTableExtension', 'table', TABLE_EVENTS],
  ['AxClassExtension', 'class', []],
])('an %s has the events of a %s, with or without an index', async (type, kind, frameworkEvents) => {
  const element = { name: 'Rental', type }
  const common = { ok: true, kind, frameworkEvents }
  expect(await page({ ready: true, partial: false, delegates }).request('events:list', element)).toEqual({
    ...common,
    ready: true,
    partial: false,
    delegates,
  })
  // The framework events survive the failure, while the delegates are empty and marked as partial.
  expect(await page().request('events:list', element)).toEqual({
    ...common,
    ready: false,
    partial: true,
    delegates: [],
  })
})

test('handlers are searched by attribute, target and event', async () => {
  const query = { attribute: 'SubscribesTo', target: 'Rental', event: 'priced' }
  const { request, asked } = page({ hits, partial: true })
  expect(await request('events:findHandlers', query)).toEqual({ ok: true, hits, partial: true })
  // `toEqual` ignores undefined properties, so the `subTarget` that the service adds without a
  // value doesn't matter here.
  expect(asked).toEqual([['findEventHandlers', query]])
  // A failed search still carries an empty hit list, so a caller can read `hits` in both cases.
  expect(await page().request('events:findHandlers', query)).toEqual({
    ok: false,
    reason: 'index not ready',
    hits: [],
    partial: false,
  })
})

// The message about onFlown is an error thrown by the stub generator; the other reasons come from
// the checks made before it.
test.each([
  [{ source: 'framework', targetName: 'T' }, 'framework signature needs eventName'],
  [{ source: 'framework', targetName: 'T', eventName: 'onFlown' }, 'unknown table event: onFlown'],
  [{ source: 'delegate', targetName: 'T' }, 'delegate signature needs delegate'],
  [undefined, 'signature needs targetName'],
])('the request %j is refused: %s', async (request, reason) => {
  expect(await page().request('events:handlerSignature', request)).toEqual({ ok: false, reason })
})

test('a handler is generated for a framework event and for a delegate with its parameters', async () => {
  const { request } = page()
  const ask = async (question: object) => {
    const response = await request('events:handlerSignature', { targetName: 'Rental', ...question })
    // Keeps the attribute and the declaration; the generated body isn't compared.
    return (response as { signature: string }).signature.split('\n').slice(0, 2)
  }
  // No `family` is sent, so this also covers its default, 'table'.
  expect(await ask({ source: 'framework', eventName: 'onInserted' })).toEqual([
    '[DataEventHandler(tableStr(Rental), DataEventType::Inserted)]',
    '    public static void Rental_onInserted(Common _sender, DataEventArgs _args)',
  ])
  // `targetKind` selects `tableStr` in the attribute, and the parameters appear in the declaration
  // as given.
  const delegateParams = [{ type: 'Amount', name: '_amount' }]
  expect(await ask({ source: 'delegate', delegate: 'priced', targetKind: 'table', delegateParams })).toEqual([
    '[SubscribesTo(tableStr(Rental), delegateStr(Rental, priced))]',
    '    public static void Rental_priced(Amount _amount)',
  ])
})
