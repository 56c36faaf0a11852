import { mergeTexts } from '@tarn-forge/common/merge-texts'
import { textHash } from '@tarn-forge/common/text-hash'

/** The text that a document's file had when it was last read or written. */
export interface DiskText {
  hash: string
  /** Undefined while only its hash is known, after a rename or a restart. */
  text: string | undefined
  /**
   * The document's alternative version with that text, to which Undo and Redo can return. Undefined if there is none,
   * or if the file is known to have another text by now.
   */
  savedVersion: number | undefined
  /** Whether the file has a change that could not be added to the unsaved text. */
  hasConflict: boolean
}

/** Returns the state of a file whose text was read or written as that version of the document. */
export function knownDiskText(
  text: string,
  savedVersion: number | undefined,
  hash = textHash(text),
): DiskText {
  return { hash, text, savedVersion, hasConflict: false }
}

/**
 * Adds the changes of the file to the unsaved text. `merged` is undefined if there are none, or if both change the same
 * lines.
 */
export function mergeDiskText(
  disk: DiskText,
  text: string,
  unsavedText: string,
): { disk: DiskText; merged?: string } {
  const hash = textHash(text)
  if (hash === disk.hash) return { disk: { ...disk, text, hasConflict: false } }
  const merged = disk.text === undefined ? undefined : mergeTexts(disk.text, text, unsavedText)
  // The edits stay marked as unsaved even if they are undone.
  if (merged === undefined) return { disk: { ...disk, savedVersion: undefined, hasConflict: true } }
  return { disk: knownDiskText(text, undefined, hash), merged }
}

/** Returns the state after the unsaved text has received a change of the file by other means than merging. */
export function acceptDiskText(disk: DiskText, change: { oldHash: string; newHash: string }): DiskText {
  const { oldHash, newHash } = change
  // Any other hash means that the file has further changes, which a save must not overwrite.
  const isChanged = disk.hash === oldHash && newHash !== oldHash
  return { ...disk, ...(isChanged && { hash: newHash, text: undefined }), savedVersion: undefined }
}
