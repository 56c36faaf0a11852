import { createEmitter } from '@tarn-forge/common/emitter'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { TarnForgeBridge } from '../../host/bridge/channels'
import type { SettingKey, SettingsEditorSnapshot } from '../../host/settings/channels'
import { followState } from './follow-state'

export type SettingsWriter = TarnForgeBridge['settings']['set']

export interface WindowSettings {
  /** Stores a setting. */
  write: SettingsWriter
  /**
   * Calls `apply` with the values of these settings, once they are known and after each change, whoever makes it. Of a
   * secret, it receives only the state.
   */
  follow<K extends SettingKey>(keys: K[], apply: (values: Partial<Record<K, unknown>>) => void): void
}

/** Reads the settings once for all features. The host doesn't push a change to the window that has made it. */
export function createWindowSettings({
  get,
  set,
  onChanged,
}: Pick<TarnForgeBridge['settings'], 'get' | 'set' | 'onChanged'>): WindowSettings {
  const changed = createEmitter<[SettingsEditorSnapshot]>()
  let latest: SettingsEditorSnapshot | undefined
  const accept = (snapshot: SettingsEditorSnapshot) => {
    latest = snapshot
    changed.emit(snapshot)
  }
  followState(get, onChanged, accept).catch(reportUnexpected)

  return {
    async write(key, value) {
      const result = await set(key, value)
      if (result.ok) accept(result.snapshot)
      return result
    },
    follow(keys, apply) {
      let applied: string | undefined
      const applyChange = ({ schema, values, writeOnly }: SettingsEditorSnapshot) => {
        const followed: Parameters<typeof apply>[0] = {}
        for (const key of keys)
          followed[key] = writeOnly[key] ?? values[key] ?? schema.find((entry) => entry.key === key)?.default
        const text = JSON.stringify(followed)
        if (text === applied) return
        applied = text
        apply(followed)
      }
      changed.on(applyChange)
      if (latest) applyChange(latest)
    },
  }
}
