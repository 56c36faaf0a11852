/** The selection of the active editor. Lines count from 1; an empty `text` means the whole file. */
export interface EditorContext {
  fileName: string
  startLine: number
  endLine: number
  text: string
}

export interface ChatAttachment extends EditorContext {
  /** Milliseconds since the epoch. */
  takenAt: number
}

export function attachmentLabel({ fileName, startLine, endLine, text }: ChatAttachment): string {
  return `${fileName} · ${text ? `lines ${startLine}–${endLine}` : 'whole file'} (snapshot)`
}

/** Without a selection only the file's name is sent, never its content. */
export function composeAttachedPrompt(
  { fileName, startLine, endLine, text }: ChatAttachment,
  prompt: string,
): string {
  const header = `File: ${fileName} (${text ? `lines ${startLine}–${endLine}` : 'whole file — no selection'})`
  const body = text || '(file reference only — no selection text attached)'
  return ['```', header, body, '```', '', prompt].join('\n')
}
