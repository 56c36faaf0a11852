/*
 * Pins down the exact text that the stub generators produce and how the signature parser reads or
 * refuses a method header. The expected stubs are compared as whole strings, so a change to
 * indentation, comments or line order in the generators fails here.
 */
import { expect, test } from 'vitest'
import { cocWrapper, eventHandlerStub } from './method-stubs'
import { findMethodName, parseSignature } from './signature'

test('a signature over several lines is parsed', () => {
  // Covers commas within brackets and quotes, which must not split the list, and `a == b`, where
  // only the first `=` of the parameter starts the default value.
  expect(
    parseSignature(`public static
      container   pack (Args _args, container _parts = [1, 'a, b'], boolean _all = a == b)`),
  ).toEqual({
    modifiers: ['public', 'static'],
    returnType: 'container',
    name: 'pack',
    params: [
      { type: 'Args', name: '_args' },
      { type: 'container', name: '_parts', defaultValue: "[1, 'a, b']" },
      { type: 'boolean', name: '_all', defaultValue: 'a == b' },
    ],
    argNames: ['_args', '_parts', '_all'],
  })
})

// The first has no word before the name, the second no closing parenthesis. The third has the
// right shape, but only modifiers before its name.
test.each([
  ['run()', 'not a method signature: run()'],
  ['public void run', 'not a method signature: public void run'],
  ['public static run()', 'missing return type in signature: public static run()'],
])('%s is refused', (text, message) => expect(() => parseSignature(text)).toThrow(message))

test('the name is found quickly in a source that ends within an escape', () => {
  // The 60,000 characters after the header exceed the 50,000 that `findMethodName` looks at. The
  // time limit catches a token pattern that backtracks over unclosed strings.
  const start = performance.now()
  expect(findMethodName(`void run() ${'"\\\\'.repeat(20_000)}`)).toBe('run')
  expect(performance.now() - start).toBeLessThan(1000)
})

test('a wrapper calls the chain and returns its value', () => {
  expect(
    cocWrapper('public Amount price(TransDate _day = today())'),
  ).toBe(`public Amount price(TransDate _day)
    {
        // pre-processing: runs before the chain
        Amount ret = next price(_day);
        // post-processing: runs after the chain
        return ret;
    }`)
  // "Void" is matched regardless of case, so no result variable is declared, while the header
  // keeps its spelling.
  expect(cocWrapper('Void run()', { position: 'pre' })).toBe(`Void run()
    {
        // pre-processing: runs before the chain
        next run();
    }`)
})

test('a data event of a table is handled after its method', () => {
  // `onUpdated` maps to the method `update` and the phase "post", which decide both the attribute
  // and the default handler name.
  expect(
    eventHandlerStub({ targetClass: 'CustTable', delegate: 'onUpdated', targetKind: 'table' }),
  ).toBe(`[PostHandlerFor(tableStr(CustTable), tableMethodStr(CustTable, update))]
    public static void CustTable_post_update(XppPrePostArgs _args)
    {
        CustTable custTable = _args.getThis() as CustTable;
        // post-handler for CustTable.update
    }`)
})

test('a delegate of a class is subscribed to', () => {
  // Without `targetKind` the target counts as a class, and the delegate's name is used as given.
  expect(
    eventHandlerStub({ targetClass: 'Fleet', delegate: 'moved' }),
  ).toBe(`[SubscribesTo(classStr(Fleet), delegateStr(Fleet, moved))]
    public static void Fleet_moved(Common _sender, DataEventArgs _args)
    {
        // handle moved
    }`)
})
