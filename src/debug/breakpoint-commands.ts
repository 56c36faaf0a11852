/*
 * Turns clicks in the glyph margin and rows of the Run menu into calls on the breakpoint manager.
 * A click brings its own line, while the rows for a single breakpoint take the cursor's line in
 * the focused editor. Rows that need a text ask for it first and change the breakpoint once the
 * dialog has closed. No state is kept here: the manager owns the breakpoints.
 */
import './breakpoint-glyphs.css'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { TextModel } from '../editor/editor-types'
import { promptDialog } from '../widgets/dialog-prompts'
import type { Workbench } from '../workbench/workbench'
import { type BreakpointManager, canHoldBreakpoint } from './breakpoint-manager'

/** The prompt for each text of a breakpoint, and the texts that it replaces. */
const PROMPTS = {
  condition: {
    title: 'Conditional Breakpoint',
    placeholder: 'C#-level condition, e.g. salesTable.RecId == 0 (evaluated by the debuggee runtime)',
    cleared: { logMessage: undefined },
  },
  logMessage: {
    title: 'Logpoint',
    placeholder: 'Message to log, e.g. posting {salesTable.SalesId} (never breaks)',
    cleared: { condition: undefined, hitCondition: undefined },
  },
}

/** Connects the Run menu's breakpoint rows and clicks in the glyph margin to the manager. */
export function installBreakpointCommands(
  { monaco, editorGroups, menus }: Pick<Workbench, 'monaco' | 'editorGroups' | 'menus'>,
  breakpoints: BreakpointManager,
): void {
  editorGroups.forEachEditor((editor) =>
    editor.onMouseDown(({ target }) => {
      const model = editor.getModel()
      // A click in the margin below the text also reports a line, so without the last test it
      // would toggle a breakpoint on a line that wasn't clicked.
      if (
        model &&
        target.type === monaco.editor.MouseTargetType.GUTTER_GLYPH_MARGIN &&
        !target.detail.isAfterLines
      )
        breakpoints.toggle(model, target.position.lineNumber)
    }),
  )

  menus.handle('menu:debug-toggle-breakpoint', atCursor(breakpoints.toggle))
  menus.handle('menu:debug-inline-breakpoint', atCursor(breakpoints.toggle))
  menus.handle('menu:debug-conditional-breakpoint', promptAtCursor('condition'))
  menus.handle('menu:debug-logpoint', promptAtCursor('logMessage'))
  menus.handle('menu:debug-enable-all', () => breakpoints.enableAll(true))
  menus.handle('menu:debug-disable-all', () => breakpoints.enableAll(false))
  menus.handle('menu:debug-remove-all', breakpoints.removeAll)

  function atCursor(run: (model: TextModel, line: number) => void) {
    return () => {
      const editor = editorGroups.focusedEditor()
      const [model, position] = [editor.getModel(), editor.getPosition()]
      if (model && position) run(model, position.lineNumber)
    }
  }

  function promptAtCursor(field: keyof typeof PROMPTS) {
    const { title, placeholder, cleared } = PROMPTS[field]
    // The model and line are taken before the dialog opens, so the answer goes to that line even
    // if the cursor moves meanwhile.
    return atCursor((model, line) => {
      if (!canHoldBreakpoint(model, line)) return
      const value = breakpoints.find(model, line)?.[field] ?? ''
      // The breakpoint is added only now: without its text it would stop a running program while the user types.
      // Cancel leaves a plain breakpoint.
      promptDialog({ id: 'breakpoint-prompt', title, input: { placeholder, value } })
        .then((text) => {
          // With the condition 'a' on the line, the log message 'b' gives { condition: undefined,
          // hitCondition: undefined, logMessage: 'b' }. An empty text clears just its own field,
          // and null leaves an existing breakpoint as it is.
          const patch = text ? { ...cleared, [field]: text } : { [field]: undefined }
          breakpoints.update(model, line, text === null ? {} : patch)
        })
        .catch(reportUnexpected)
    })
  }
}
