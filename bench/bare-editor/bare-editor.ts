import { editor, installEditorWorker } from '../../src/editor/code-editor'

installEditorWorker()
editor.create(document.getElementById('editor')!, { value: 'class Bare\n{\n}\n', automaticLayout: true })
