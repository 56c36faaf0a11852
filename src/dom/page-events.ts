import type { BuildDiagnostic, BuildTask } from '../problems/problem'

/**
 * The window events through which menus, commands and buttons reach the view that acts,
 * each with its detail; `undefined` for those without one.
 */
export interface PageEvents {
  'xpp:aot-reload': undefined
  'xpp:aot-reveal-element': { name: string; axType?: string; model?: string }
  'xpp:open-file': { relPath: string }
  'xpp:build-model': undefined
  'xpp:build-project': undefined
  /** What the last build found, after every change of its state; both empty while it runs. */
  'xpp:build-diagnostics': { diagnostics: BuildDiagnostic[]; tasks: BuildTask[] }
  'xpp:db-sync': undefined
  'xpp:deploy': undefined
  'xpp:create-package': undefined
  'xpp:git-sync': undefined
  'xpp:model-create': undefined
  'xpp:model-update': { model?: string }
  'xpp:model-references': { model?: string }
  'xpp:model-deps': { model?: string }
  'xpp:model-delete': { model?: string }
  'xpp:new-object': { kind: string; wizardId?: string; prefill?: unknown }
  'xpp:zen-mode': { active: boolean }
}

type DetailArguments<K extends keyof PageEvents> = PageEvents[K] extends undefined
  ? []
  : [detail: PageEvents[K]]

export function dispatch<K extends keyof PageEvents>(type: K, ...[detail]: DetailArguments<K>): void {
  window.dispatchEvent(new CustomEvent(type, { detail }))
}

/** The detail comes from anywhere in the page, so a listener still checks what it needs of it. */
export function onPageEvent<K extends keyof PageEvents>(
  type: K,
  listener: (detail: PageEvents[K]) => void,
): () => void {
  const heard = (event: Event) => listener((event as CustomEvent<PageEvents[K]>).detail)
  window.addEventListener(type, heard)
  return () => window.removeEventListener(type, heard)
}
