/** The prompts of one chat, recalled with the arrow keys as in a shell. */
export class PromptHistory {
  private entries: string[] = []
  private index: number | null = null
  /** The input's text when browsing began. */
  private draft = ''

  push(text: string): void {
    this.seed([...this.entries, text])
  }

  seed(texts: string[]): void {
    this.entries = texts.filter((text) => text.trim())
    this.index = null
    this.draft = ''
  }

  /** Returns the next older prompt, staying on the oldest; null if there are none. */
  prev(currentText: string): string | null {
    if (this.entries.length === 0) return null
    if (this.index === null) this.draft = currentText
    this.index = Math.max(0, (this.index ?? this.entries.length) - 1)
    return this.entries[this.index] ?? null
  }

  /** Returns the next newer prompt, or the draft after the newest; null when not browsing. */
  next(): string | null {
    if (this.index === null) return null
    const entry = this.entries[++this.index]
    if (entry === undefined) this.index = null
    return entry ?? this.draft
  }

  /** Called when a recalled prompt is edited. The draft takes its place among the prompts, so that it isn't lost. */
  cancel(): void {
    if (this.index !== null && this.draft.trim()) this.entries.push(this.draft)
    this.index = null
  }
}
