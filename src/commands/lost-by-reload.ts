import type { ReloadQuestion } from '../../host/menu/channels'

const sources: (() => string | false)[] = []

/** Names in the question of View > Reload what this page has and a new one won't; `describe` returns false for nothing. */
export function addLostByReload(describe: () => string | false): void {
  sources.push(describe)
}

Object.assign(window, {
  __tarnForgeLostByReload: () => sources.map((describe) => describe()).filter((text) => text !== false),
} satisfies ReloadQuestion)
