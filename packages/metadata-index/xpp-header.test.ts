/*
 * Checks the X++ header parser with short sources full of traps: brackets, commas, comment marks
 * and keywords in places where they must not count. The cases cover method signatures, base
 * classes, event subscriptions and parameters.
 */
import { expect, test } from 'vitest'
import { parseExtendsTarget, parseParameters, readMethodHeader, readSubscription } from './xpp-header'

test("a method's header is found after comments, macros and attributes", () => {
  const source = `
    /// <summary> Not public static void this(). </summary>
    #define.Limit(3)
    /* [NorThis] */
    [SysObsolete("use [other], not ')' this", false), Hookable(true)]
    public static  void main(
        Args _args, str _name = "a, b")
    {
        this.notThat(1);
    }`
  expect(readMethodHeader(source)).toEqual({
    signature: 'public static void main( Args _args, str _name = "a, b")',
    modifiers: 'public static',
    attributes: [`SysObsolete("use [other], not ')' this", false)`, 'Hookable(true)'],
  })
})

// The brace before any parenthesis rules out the class. An unclosed list runs to the end of the
// text, and `//` inside a string isn't taken for a comment.
test.each([
  ['[Form]\npublic class Fleet extends FormRun\n{\n    int a(); }', null],
  ['void half(int _a', 'void half(int _a'],
  [
    'void a(int _a, // don\'t (\n    str _b = "//", /* ) */ int _c)\n{\n}',
    'void a(int _a, str _b = "//", int _c)',
  ],
  ['', null],
])('%j has the signature %j', (source, signature) => {
  expect(readMethodHeader(source).signature).toBe(signature)
})

// Text before the header is skipped and the body is cut off at its brace, so neither can supply a
// base class.
test.each([
  ['public class A extends B\n{\n}', 'B'],
  [
    '// class X extends Y\n[Attribute("class X extends Z")]\nfinal class A\n    extends B implements C {',
    'B',
  ],
  ['class A { str s = "class B extends C"; }', null],
  ['interface A extends B {}', null],
])('%j extends %j', (declaration, base) => expect(parseExtendsTarget(declaration)).toBe(base))

// The event is the name after `::` if there is one, otherwise the last argument of the second
// `...Str` call. Of three arguments, the middle one is dropped.
test.each([
  ['DataEventHandler(tableStr(CustTable), DataEventType::Inserted)', ['CustTable', null, 'Inserted']],
  ['SubscribesTo(classStr(Letter), delegateStr(Letter, posted))', ['Letter', null, 'posted']],
  ['PostHandlerFor(tableStr(CustTable), tableMethodStr(CustTable, insert))', ['CustTable', null, 'insert']],
  [
    'FormControlEventHandler(formControlStr(CustTable, Blocked), FormControlEventType::Enter)',
    ['CustTable', 'Blocked', 'Enter'],
  ],
  [
    'FormDataFieldEventHandler(formDataFieldStr(CustTable, Source, Blocked), FormDataFieldEventType::Modified)',
    ['CustTable', 'Blocked', 'Modified'],
  ],
])('%s subscribes to %j', (attribute, expected) => {
  const subscription = readSubscription(attribute)
  expect(subscription?.attribute).toBe(attribute.split('(')[0])
  expect([subscription?.target, subscription?.subTarget, subscription?.event]).toEqual(expected)
})

// `tableStr` alone would give a target; the attribute's name decides first.
test('an attribute that is not an event handler is no subscription', () => {
  expect(readSubscription('ExtensionOf(tableStr(CustTable))')).toBeNull()
})

test('parameters keep types of several words and lose their defaults', () => {
  expect(parseParameters('delegate void posted(str 60 _text = "a, b", Map _map)')).toEqual([
    { type: 'str 60', name: '_text' },
    { type: 'Map', name: '_map' },
  ])
})

// Strict nesting would fail on the second comment: with the one in the body, three openings meet
// two ends, and the header would be swallowed.
test.each(['/* a /* b */ c() */', '/* a /* b */'])('the header after the comment %s is found', (comment) =>
  expect(readMethodHeader(`${comment}\nvoid run() { /* d */ }`).signature).toBe('void run()'),
)
