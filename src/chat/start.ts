import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { activities } from '../activity-bar/activities'
import { bridge } from '../bridge'
import { onPageEvent } from '../dom/page-events'
import type { CodeEditor } from '../editor/editor-types'
import { uriLabelParts } from '../editor/uri-label'
import { lazyView } from '../layout/view'
import type { Workbench } from '../workbench/workbench'
import type { EditorContext } from './attachment'
import type { ChatView } from './chat-view'

const TAB_ID = 'chat'

export function startChat({ layout, sideBar, editorGroups }: Workbench): void {
  const view = lazyView(async () =>
    (await import('./chat-view')).createChatView({
      getEditorContext: () => editorContextOf(editorGroups.activeEditor()),
      raisePanel: layout.raisePanel,
    }),
  )
  const withView = (use: (chat: ChatView) => unknown) => void view.load().then(use).catch(reportUnexpected)

  layout.registerPanelTab(TAB_ID, 'AI CHAT', view)
  sideBar.addAction(activities.chat, () => layout.togglePanelTab(TAB_ID))

  // Any window can answer an approval, including one that hasn't opened the panel yet.
  bridge.chat.onStream((event) => withView((chat) => chat.handleStreamEvent(event)))
  bridge.chat.onApproval((request) => withView((chat) => chat.showApproval(request)))
  onPageEvent('xpp:project-chat-new', () => withView((chat) => chat.newChat()))
  onPageEvent('xpp:project-chat-load', (detail) => {
    if (typeof detail?.id === 'string') withView((chat) => chat.loadChatSession(detail.id))
  })
}

function editorContextOf(editor: CodeEditor): EditorContext | null {
  const model = editor.getModel()
  if (!model) return null
  const fileName = uriLabelParts(model.uri.toString()).label
  const selection = editor.getSelection()
  if (!selection || selection.isEmpty())
    return { fileName, startLine: 1, endLine: model.getLineCount(), text: '' }
  const text = model.getValueInRange(selection)
  return { fileName, startLine: selection.startLineNumber, endLine: selection.endLineNumber, text }
}
