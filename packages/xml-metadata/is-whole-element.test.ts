/*
 * Checks which endings make the text of an element file count as whole.
 */
import { expect, test } from 'vitest'
import { isWholeElement } from './is-whole-element'

const CLASS = `<?xml version="1.0" encoding="utf-8"?>
<AxClass xmlns:i="http://www.w3.org/2001/XMLSchema-instance">
\t<Name>Foo</Name>
</AxClass>
`

// The cut after `<Methods />` ends in `/>` too, but its last `<` isn't that of the root. `trimEnd`
// comes before `slice`, which would otherwise take just the final line break and leave the end tag
// intact.
test.each([
  [true, 'a class', CLASS],
  [true, 'an empty element', '<?xml version="1.0"?>\r\n<AxEdt />\r\n'],
  [
    true,
    'a file that both sides of a merge have added',
    `<<<<<<< HEAD\n${CLASS}=======\n${CLASS}>>>>>>> theirs\n`,
  ],
  [false, 'a class without its last character', CLASS.trimEnd().slice(0, -1)],
  [false, 'a class that ends after an inner element', CLASS.slice(0, CLASS.indexOf('</AxClass'))],
  [
    false,
    'a class that ends after an empty element',
    `${CLASS.slice(0, CLASS.indexOf('</AxClass'))}<Methods />`,
  ],
  [false, 'a class that ends in its start tag', CLASS.slice(0, CLASS.indexOf('xmlns'))],
  [false, 'an empty file', ''],
  [false, 'a label file', 'Name=Name\n ;<none>\n'],
])('returns %s for %s', (isWhole, _what, text) => expect(isWholeElement(text)).toBe(isWhole))
