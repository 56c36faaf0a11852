/*
 * Checks that a forbidden character is refused both raw and as a reference.
 */
import { expect, test } from 'vitest'
import { checkXmlCharacters } from './xml-characters'

test.each([
  ['<a>\n\b</a>', 'line 2 has the character U+0008'],
  ['<a>\ud83d</a>', 'U+D83D'],
  ['<a>\uffff</a>', 'U+FFFF'],
  ['<a b="&#xB;"/>', 'U+000B'],
  ['<![CDATA[&#8;]]>\n<a>&#8;</a>', 'line 2 has the character U+0008'],
  ['<a>&#x110000;</a>', 'U+110000'],
])('%j is refused', (text, reason) => expect(() => checkXmlCharacters(text)).toThrow(reason))

test('all other characters, and references in code and comments, are accepted', () =>
  checkXmlCharacters('\uFEFF<a>\t\r\n😀&#xD;&#128512;&amp;<![CDATA[&#8;]]><!-- &#0; --></a>'))
