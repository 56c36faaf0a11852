import './whats-new.css'
import { truncate } from '@tarn-forge/common/truncate'
import { h } from '../dom/h'
import { openModalDialog } from '../widgets/modal-dialog'
import { renderMiniMarkdown } from './mini-markdown'

/** The length of the notes that can be drawn without a pause. */
const MAX_LENGTH = 20_000

/** Shows the release notes, and resolves when the dialog has been closed. */
export function showWhatsNew(version: string, markdown: string): Promise<void> {
  // Focusable, so that long notes can be scrolled with the keyboard.
  const notes = h('div', { className: 'whats-new-notes', tabIndex: 0 })
  renderMiniMarkdown(notes, truncate(markdown, MAX_LENGTH))
  return new Promise((onClose) => {
    openModalDialog({
      id: 'ux6-whatsnew-overlay',
      title: `What's New — v${version}`,
      content: [notes],
      hasCloseButton: true,
      hasStatusLine: false,
      classes: { box: 'whats-new' },
      onClose,
    })
  })
}
