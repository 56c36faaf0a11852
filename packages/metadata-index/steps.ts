/** Work split into steps. The index is consistent after each step, so the transaction can be committed there. */
export type Steps<T = void> = Generator<void, T, void>

export function runSync<T>(steps: Steps<T>): T {
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
  }
}
