import { mergeTexts } from '@tarn-forge/common/merge-texts'
import { textHash } from '@tarn-forge/common/text-hash'

export interface KnownText {
  hash: string
  /** Undefined if only the hash is known, after a rename or a restart. */
  text: string | undefined
}

/** A change of the file that was added to the document's unsaved text. */
interface ReceivedChange {
  from: KnownText
  to: KnownText
}

/** The text that a document's file had when it was last read or written. */
export interface DiskText extends KnownText {
  /**
   * The document's alternative version with that text, to which Undo and Redo can return. Undefined if there is none,
   * or if the file is known to have another text by now.
   */
  savedVersion: number | undefined
  /** Whether the file has a change that could not be added to the unsaved text. */
  hasConflict: boolean
  /** The received changes that this text includes. */
  included: readonly ReceivedChange[]
  /** The received changes that the document has now. Undo and Redo remove and restore them. */
  received: readonly ReceivedChange[]
  /** The received changes of all alternative versions, each entry for those from `since` on. */
  versions: readonly { since: number; received: readonly ReceivedChange[] }[]
  /** The alternative versions that were merged with a change. Undo and Redo don't stop there. */
  mergedVersions: readonly number[]
}

/** No text has this hash, so a save is refused. */
const UNKNOWN_TEXT: KnownText = { hash: '', text: undefined }

/** Returns the state of a file whose text was opened as that version of the document. */
export function openedDiskText(text: string, savedVersion: number): DiskText {
  const received: ReceivedChange[] = []
  return {
    hash: textHash(text),
    text,
    savedVersion,
    hasConflict: false,
    included: received,
    received,
    versions: [{ since: 0, received }],
    mergedVersions: [],
  }
}

/** Returns the state after the file was read or written. By default, its text includes what the document has received. */
export function withDiskText(
  disk: DiskText,
  text: string,
  savedVersion: number | undefined,
  { hash = textHash(text), included = disk.received } = {},
): DiskText {
  return { ...disk, hash, text, savedVersion, included, hasConflict: false }
}

/**
 * Call this after each edit. If Undo or Redo has removed or restored a received change, the document is based on
 * another text than its file has, see `presentBase`.
 */
export function followVersion(disk: DiskText, version: number, isUndoOrRedo: boolean): DiskText {
  const { received } = disk.versions.findLast(({ since }) => since <= version)!
  if (received === disk.received) return disk
  if (isUndoOrRedo) return { ...disk, received }
  return { ...presentBase(disk), versions: [...disk.versions, { since: version, received: disk.received }] }
}

/**
 * Returns the state with the text on which the document is based: that of the file, without the received changes that
 * were undone. A save that expects this text adds them again.
 */
export function presentBase(disk: DiskText): DiskText {
  const { included, received } = disk
  if (included === received) return disk
  let base: KnownText = { hash: disk.hash, text: disk.text }
  for (const change of included.toReversed())
    if (!received.includes(change)) base = applyChange(base, change.to, change.from)
  for (const change of received)
    if (!included.includes(change)) base = applyChange(base, change.from, change.to)
  return { ...disk, ...base, savedVersion: undefined, included: received }
}

/** Applies the change from one text to another to a third one. */
function applyChange(base: KnownText, from: KnownText, to: KnownText): KnownText {
  if (base.hash === from.hash) return to
  if (base.text === undefined || from.text === undefined || to.text === undefined) return UNKNOWN_TEXT
  const text = mergeTexts(from.text, to.text, base.text)
  return text === undefined ? UNKNOWN_TEXT : { hash: textHash(text), text }
}

/**
 * Adds the changes of the file to the unsaved text of that version. `merged` is undefined if the text stays as it is,
 * because it has these changes, or because they touch unsaved ones.
 */
export function mergeDiskText(
  disk: DiskText,
  text: string,
  unsavedText: string,
  version: number,
): { disk: DiskText; merged?: string } {
  if (textHash(text) === disk.hash) return { disk: { ...disk, text, hasConflict: false } }
  const from = presentBase(disk)
  const merged = from.text === undefined ? undefined : mergeTexts(from.text, text, unsavedText)
  // The edits stay marked as unsaved even if they are undone.
  if (merged === undefined) return { disk: { ...disk, savedVersion: undefined, hasConflict: true } }
  if (textHash(merged) === textHash(unsavedText)) return { disk: withDiskText(disk, text, undefined) }
  const next = receiveDiskText(disk, { hash: textHash(text), text })
  // Without other edits, the document is just reloaded.
  if (textHash(merged) === next.hash) return { disk: next, merged }
  return { disk: { ...next, mergedVersions: [...disk.mergedVersions, version] }, merged }
}

/** Returns the state for the next version of the document, which is based on another text of the file than this one. */
export function receiveDiskText(disk: DiskText, to: KnownText): DiskText {
  const { hash, text } = presentBase(disk)
  const received = [...disk.received, { from: { hash, text }, to }]
  return { ...disk, ...to, savedVersion: undefined, hasConflict: false, included: received, received }
}

/** Returns the state after the unsaved text has received a change of the file by other means than merging. */
export function acceptDiskText(disk: DiskText, change: { oldHash: string; newHash: string }): DiskText {
  const { oldHash, newHash } = change
  // Any other hash means that the file has further changes, which a save must not overwrite.
  const isChanged = disk.hash === oldHash && newHash !== oldHash
  return { ...disk, ...(isChanged && { hash: newHash, text: undefined }), savedVersion: undefined }
}

/** Returns the state for a new document with the same text, which has no versions to which Undo could return. */
export function transferDiskText(disk: DiskText, savedVersion: number | undefined): DiskText {
  return {
    ...presentBase(disk),
    savedVersion,
    versions: [{ since: 0, received: disk.received }],
    mergedVersions: [],
  }
}
