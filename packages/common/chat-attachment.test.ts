/*
 * Checks that composing and splitting a message are inverse, even if the attached text or the
 * prompt contains fences.
 */
import { expect, test } from 'vitest'
import { attachmentLabel, composeAttachedPrompt, splitAttachedPrompt } from './chat-attachment'

const context = (text: string) => ({ fileName: 'A (b).xml', startLine: 3, endLine: 6, text })

test.each(['a\r\n```\r\n\r\nb', 'a\n```\n\nb', ''])(
  'an attachment of %j can be told from its prompt',
  (text) => {
    const prompt = 'What?\n```\n\ncode'
    const label = attachmentLabel(context(text))
    expect(splitAttachedPrompt(composeAttachedPrompt(context(text), prompt))).toEqual({ label, prompt })
  },
)

test.each(['```\nFile: a\n```\n\nb', '```\nFile: a (lines 1–9)\n```\n\nb', ''])(
  '%j has no attachment',
  (prompt) => expect(splitAttachedPrompt(prompt)).toEqual({ label: null, prompt }),
)
