import { truncate } from '@tarn-forge/common/truncate'

// The browser lays out a text as a whole, even if only its start is visible. For a megabyte, that can take seconds.
const ROW_LENGTH = 1000
const MESSAGE_LENGTH = 10_000

/** Returns the part of a text that is shown in a single line. */
export const rowText = (text: string): string => truncate(text, ROW_LENGTH)

/** Returns the part of a text that is shown as a message. */
export const messageText = (text: string): string => truncate(text, MESSAGE_LENGTH)
