/*
 * Fills a page with one code editor and gives scripts `showText`, which swaps in a new model.
 */
import { editor, installEditorWorker } from '../../src/editor/code-editor'

installEditorWorker()
const codeEditor = editor.create(document.getElementById('editor')!, {
  value: 'class Bare\n{\n}\n',
  automaticLayout: true,
})

// Called by the benchmark scripts.
Object.assign(window, { showText: (text: string) => codeEditor.setModel(editor.createModel(text)) })
