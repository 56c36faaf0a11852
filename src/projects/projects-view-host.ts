/** What the Projects view asks of the rest of the workbench. */
export interface ProjectsViewHost {
  /** Takes a path relative to the metadata root. */
  openSource(filePath: string, takesFocus?: boolean): void
  /** Takes a path relative to the metadata root. */
  openToSide(filePath: string): void
  /** Takes a path relative to the workspace folder. */
  openWorkspaceFile(relPath: string, takesFocus?: boolean): void
  revealInAotExplorer(element: { name: string; axType: string; model: string }): void
  showChatPanel(): void
  showSourceControl(): void
}
