import type { ScaffoldKind } from '@tarn-forge/common/scaffold-kinds'
import type { WizardId } from '@tarn-forge/common/wizards'
import type { ContextBridge } from '../../host/bridge/channels'
import type { BuildDiagnostic, BuildTask } from '../../host/build/channels'

/** Initial values for the dialog or wizard that creates an object. */
export interface WizardPrefill {
  /** The package folder. */
  model?: string
  /** The folder inside the package. */
  module?: string
  targetName?: string
  /** The type of the element that `targetName` names. */
  axType?: string
  /** Initial choices of one wizard, such as `flavor`. */
  params?: Record<string, unknown>
  extensionName?: string
  /** The folder of the active project that the new element is listed in. */
  folder?: string
}

/** Asks for the dialog of an extension kind, or for a wizard. */
export type NewObjectRequest = ({ kind: ScaffoldKind } | { kind: 'wizard'; wizardId: WizardId }) & {
  prefill?: WizardPrefill
  /** The context that `prefill` comes from, if not the present one. */
  context?: ContextBridge
}

/**
 * The window events through which menus, commands and buttons reach the view that handles them,
 * each with its detail; `undefined` for those without one.
 */
export interface PageEvents {
  'xpp:aot-reload': undefined
  'xpp:aot-reveal-element': { name: string; axType?: string; model?: string }
  /** `isNew` puts the cursor into the code of an element that has just been created, unless that `isBehind`. */
  'xpp:open-file': { relPath: string; takesFocus?: boolean; isNew?: true; isBehind?: boolean }
  'xpp:open-designer': { relPath: string }
  'xpp:build-model': undefined
  'xpp:build-project': undefined
  /** The results of the last build, sent on every build state change. */
  'xpp:build-diagnostics': { diagnostics: BuildDiagnostic[]; tasks: BuildTask[] }
  'xpp:db-sync': undefined
  'xpp:deploy': undefined
  'xpp:create-package': undefined
  /** A view has changed the index, the files or the branch. */
  'xpp:git-changed': undefined
  'xpp:git-sync': undefined
  'xpp:model-create': undefined
  'xpp:model-created': { model: string; packageFolder: string }
  'xpp:model-update': { model?: string }
  'xpp:model-references': { model?: string }
  'xpp:model-deps': { model?: string }
  'xpp:model-delete': { model?: string }
  'xpp:new-object': NewObjectRequest
  'xpp:project-chat-load': { id: string }
  'xpp:project-chat-new': { relPath: string; name: string }
  'xpp:project-new': undefined
  'xpp:project-open': undefined
  'xpp:welcome-open-chat': undefined
  'xpp:welcome-quick-open': undefined
  'xpp:wizard-open-designer': { relPath: string }
  'xpp:zen-mode': { active: boolean }
}

type DetailArguments<K extends keyof PageEvents> = PageEvents[K] extends undefined
  ? []
  : [detail: PageEvents[K]]

export function dispatch<K extends keyof PageEvents>(type: K, ...[detail]: DetailArguments<K>): void {
  window.dispatchEvent(new CustomEvent(type, { detail }))
}

/** Returns a disposer. Any script in the page can dispatch these events, so listeners must validate the detail. */
export function onPageEvent<K extends keyof PageEvents>(
  type: K,
  listener: (detail: PageEvents[K]) => void,
): () => void {
  const handler = (event: Event) => listener((event as CustomEvent<PageEvents[K]>).detail)
  window.addEventListener(type, handler)
  return () => window.removeEventListener(type, handler)
}
