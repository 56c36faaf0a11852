/** The selection of the active editor. Lines count from 1; an empty `text` means the whole file. */
export interface EditorContext {
  fileName: string
  startLine: number
  endLine: number
  text: string
}

/** Keeps what is needed to tell the file from others of the same name, and to send it as text. */
export interface AttachableContext extends EditorContext {
  uri: string
  wholeText: string
}

export interface ChatAttachment extends AttachableContext {
  /** Milliseconds since the epoch. */
  takenAt: number
}

const FENCE = '```'
const HEADER =
  /^File: (?<fileName>.*) \((?:lines (?<startLine>\d+)–(?<endLine>\d+)|whole file — no selection)\)$/

export function attachmentLabel({ fileName, startLine, endLine, text }: EditorContext): string {
  return `${fileName} · ${text ? `lines ${startLine}–${endLine}` : 'whole file'} (snapshot)`
}

/** Without a selection only the file's name is sent, never its content. */
export function composeAttachedPrompt(
  { fileName, startLine, endLine, text }: EditorContext,
  prompt: string,
): string {
  const header = `File: ${fileName} (${text ? `lines ${startLine}–${endLine}` : 'whole file — no selection'})`
  const body = text || '(file reference only — no selection text attached)'
  return [FENCE, header, body, FENCE, '', prompt].join('\n')
}

/**
 * Takes a message apart again. The label is null for one without an attachment, and has `shownName` in place of the
 * file's name.
 */
export function splitAttachedPrompt(
  message: string,
  shownName?: string,
): { label: string | null; prompt: string } {
  const [fence, header = '', ...lines] = message.split('\n')
  const groups = fence === FENCE && HEADER.exec(header)?.groups
  if (!groups) return { label: null, prompt: message }
  const { fileName = '' } = groups
  const [startLine, endLine] = [Number(groups.startLine ?? 1), Number(groups.endLine ?? 1)]
  // The attached text can have such a fence, too.
  const end = endLine - startLine + 1
  if (lines[end] !== FENCE || lines[end + 1] !== '') return { label: null, prompt: message }
  const text = groups.startLine ? lines.slice(0, end).join('\n') : ''
  return {
    label: attachmentLabel({ fileName: shownName ?? fileName, startLine, endLine, text }),
    prompt: lines.slice(end + 2).join('\n'),
  }
}
