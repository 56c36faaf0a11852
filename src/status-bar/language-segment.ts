/*
 * Shows the language name for the editor last passed to `track`. Each call replaces the
 * subscriptions to the previous editor and draws at once; after that, a change of the model or of
 * its language redraws the segment.
 */
import type * as Monaco from 'monaco-editor/editor.js'
import type { CodeEditor } from '../editor/editor-types'
import { createSubscriptions } from '../editor/subscriptions'
import { createStatusSegment } from './status-segment'

/** Shows the language of the tracked editor's document. Hidden while there is none. */
export function createLanguageSegment({ languages }: typeof Monaco) {
  const element = createStatusSegment('status-language', 'Language mode')
  element.classList.add('status-fixed-label')
  element.hidden = true
  const replaceSubscriptions = createSubscriptions()

  return {
    element,

    track(editor: CodeEditor) {
      const show = () => {
        // Without a model the id is undefined, which empties the text and hides the segment.
        const id = editor.getModel()?.getLanguageId()
        element.textContent =
          languages.getLanguages().find((language) => language.id === id)?.aliases?.[0] ?? ''
        element.hidden = !id
      }
      replaceSubscriptions(editor.onDidChangeModel(show), editor.onDidChangeModelLanguage(show))
      // The events announce later changes only, so the current language has to be drawn here.
      show()
    },
  }
}
