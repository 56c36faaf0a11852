/*
 * Feeds one text in chunks of every size and expects the same masked result.
 */
import { expect, test } from 'vitest'
import { createSecretMask } from './secret-mask'

test('the secret is masked wherever the chunks end', () => {
  // A false start precedes the first secret, and the last `s3c` stays held until `end`.
  const text = 'bad s3s3cret, s3cret or s3c'
  for (let size = 1; size <= text.length; size++) {
    let shown = ''
    const mask = createSecretMask('s3cret', (part) => (shown += part))
    for (let start = 0; start < text.length; start += size) mask.write(text.slice(start, start + size))
    mask.end()
    expect(shown).toBe('bad s3***, *** or s3c')
  }
})
