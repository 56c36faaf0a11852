// The panel owns the conversation and sends all of it with every turn. Every window receives every stream event and
// approval; events of other windows are marked with `isOtherWindow`.
import type { AttachableContext } from '@tarn-forge/common/chat-attachment'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { ChatApprovalRequest } from '../../host/chat/channels'
import { activities } from '../activity-bar/activities'
import { bridge } from '../bridge'
import { listen } from '../dom/listen'
import { onPageEvent } from '../dom/page-events'
import type { CodeEditor } from '../editor/editor-types'
import { uriLabelParts } from '../editor/uri-label'
import { hasFile } from '../files/documents'
import { lazyView } from '../layout/view'
import { showToast } from '../toast/toast'
import { followState } from '../workbench/follow-state'
import { isOutsideMetadata } from '../workbench/open-folders'
import type { Workbench } from '../workbench/workbench'
import type { ChatView } from './chat-view'

const TAB_ID = 'chat'
/** Without a key press in another view for this long, nobody is typing there. */
const TYPING_PAUSE_MS = 3000
/** How often to check whether the user has left the text field that the approval would hide. */
const RETRY_MS = 500

export function startChat({ layout, sideBar, editorGroups, settings }: Workbench): void {
  let isApprovalWaiting = false
  /** Whether this tab was visible when the model's latest tool started. */
  let wasVisible = false
  const view = lazyView(async () =>
    (await import('./chat-view')).createChatView({
      getEditorContext: () => editorContextOf(editorGroups.activeEditor()),
      async describeFile(uri) {
        // The tools can read only the XML files of the open metadata folder.
        const isTextOnly = !hasFile({ uri }) || !/\.xml$/i.test(uri) || (await isOutsideMetadata(uri))
        const name = editorGroups.labelOf(uri)
        return { name: isTextOnly ? `${name}, text only` : name, isTextOnly }
      },
      raisePanel: layout.raisePanel,
      followSettings: settings.follow,
      setApprovalWaiting(isWaiting) {
        isApprovalWaiting = isWaiting
        wasVisible = layout.isVisible(TAB_ID)
        layout.setPanelTabCount(TAB_ID, isWaiting ? 1 : 0)
      },
    }),
  )
  const withView = (use: (chat: ChatView) => unknown) => void view.load().then(use).catch(reportUnexpected)

  layout.registerPanelTab(TAB_ID, 'AI CHAT', view)
  sideBar.addAction(activities.chat, () => layout.togglePanelTab(TAB_ID))

  // Any window can answer an approval, including one that hasn't opened the panel yet.
  bridge.chat.onStream((event) =>
    withView((chat) => {
      chat.handleStreamEvent(event)
      if (event.type !== 'tool' || event.name !== 'compile_model') return
      if (event.status === 'start') wasVisible = layout.isVisible(TAB_ID)
      else if (wasVisible && layout.isVisible('output')) {
        // The compile has brought OUTPUT to the front, but the reply goes on here.
        layout.revealPanelTab(TAB_ID)
        chat.offerFocus()
      }
    }),
  )
  followState<ChatApprovalRequest | null>(bridge.chat.pendingApproval, bridge.chat.onApproval, (request) => {
    if (!request) return
    withView((chat) => {
      const isUpdate = chat.showApproval(request)
      if (!isUpdate && !bringToFront(chat))
        showToast(`AI CHAT is waiting for your approval: ${request.action}`)
    })
  }).catch(reportUnexpected)
  bridge.chat.onApprovalAnswered((approvalId, approved) =>
    withView((chat) => chat.showAnswer(approvalId, approved)),
  )
  // A running build brings OUTPUT to the front.
  bridge.build.onState(({ building }) => {
    if (isApprovalWaiting && !building) withView(bringToFront)
  })
  let retryTimer: ReturnType<typeof setTimeout> | undefined
  let lastKeyTime = Number.NEGATIVE_INFINITY
  const noteTyping = ({ target }: Event) => {
    if (!(target instanceof Node && view.element.contains(target))) lastKeyTime = performance.now()
  }
  listen(window, 'keydown', noteTyping, true)
  onPageEvent('xpp:project-chat-new', () => withView((chat) => chat.newChat()))
  onPageEvent('xpp:project-chat-load', (detail) => {
    if (typeof detail?.id === 'string') withView((chat) => chat.loadChatSession(detail.id))
  })

  /** The time in milliseconds after which the user counts as no longer typing. */
  function typingPause() {
    return lastKeyTime + TYPING_PAUSE_MS - performance.now()
  }

  /** Shows the waiting approval, or does so as soon as nobody is typing in another view. */
  function bringToFront(chat: ChatView): boolean {
    clearTimeout(retryTimer)
    if (!isApprovalWaiting) return true
    if (!layout.isVisible(TAB_ID) && (typingPause() > 0 || !layout.revealPanelTab(TAB_ID))) {
      retryTimer = setTimeout(bringToFront, Math.max(typingPause(), RETRY_MS), chat)
      return false
    }
    chat.offerFocus()
    return true
  }
}

function editorContextOf(editor: CodeEditor): AttachableContext | null {
  const model = editor.getModel()
  if (!model) return null
  const uri = model.uri.toString()
  const file = { fileName: uriLabelParts(uri).label, uri, wholeText: model.getValue() }
  const selection = editor.getSelection()
  if (!selection || selection.isEmpty())
    return { ...file, startLine: 1, endLine: model.getLineCount(), text: '' }
  const text = model.getValueInRange(selection)
  return { ...file, startLine: selection.startLineNumber, endLine: selection.endLineNumber, text }
}
