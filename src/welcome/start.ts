/*
 * Shows the welcome page in the editor area whenever no editor group has a tab, and opens the chat
 * panel on the page's request.
 */
import { onPageEvent } from '../dom/page-events'
import type { Workbench } from '../workbench/workbench'
import { shouldShowWelcome } from './welcome-state'
import { createWelcomeTab } from './welcome-tab'

/** Covers the editor area with the welcome page while no document is open. */
export function startWelcome({ layout, editorGroups }: Workbench): void {
  const page = createWelcomeTab()
  layout.center.append(page)
  updateWelcomeVisibility()
  editorGroups.onDidChangeTabs(updateWelcomeVisibility)

  onPageEvent('xpp:welcome-open-chat', () => layout.showPanelTab('chat'))

  function updateWelcomeVisibility() {
    const hasTabs = editorGroups.groups().some(({ tabs }) => tabs.uris().length > 0)
    // Reads the setting again at each tab change, so unticking the checkbox doesn't hide the page
    // at once.
    page.hidden = hasTabs || !shouldShowWelcome()
  }
}
