/** The part of the session view that differs between forms and other elements. */
export interface SessionBody {
  readonly elements: HTMLElement[]
  draw(selectedNodeId: string | undefined): void
  revealSelected(): void
  focus(): void
}
