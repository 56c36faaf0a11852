import { DEFAULT_MODEL } from '@tarn-forge/kimi-client'
import { flagSetting, textSetting } from '../settings/envelope'
import type { SettingsFile } from '../settings/settings-file'
import type { ProtectedStore } from '../shell/desktop-shell'
import type { ChatState } from './channels'

export const API_KEY_VARIABLE = 'RUD_URIV_UZA_ZER'

export type ChatSettings = ReturnType<typeof createChatSettings>

/** The chat's settings, read again at every use. The settings file keeps `kimiApiKey` in the protected store. */
export function createChatSettings(
  settings: SettingsFile,
  { lastsForRunOnly }: Pick<ProtectedStore, 'lastsForRunOnly'>,
  env: NodeJS.ProcessEnv,
) {
  function setText(key: string, text: string) {
    settings.update((all) => {
      if (text.trim()) all[key] = text.trim()
      else delete all[key]
    })
  }

  const environmentKey = () => env[API_KEY_VARIABLE]?.trim()

  return {
    apiKey: () => environmentKey() || textSetting(settings.load(), 'kimiApiKey')?.trim() || null,
    /** Returns everything that the page may know. */
    read(): Omit<ChatState, 'streaming'> {
      const all = settings.load()
      const savedSource = textSetting(all, 'kimiApiKey')?.trim() ? 'settings' : null
      const keySource = environmentKey() ? 'env' : savedSource
      return {
        configured: keySource !== null,
        keySource,
        keyLastsForRunOnly: lastsForRunOnly,
        model: textSetting(all, 'kimiModel')?.trim() || DEFAULT_MODEL,
        autoApprove: flagSetting(all, 'chatAutoApprove'),
        autoNoticeShown: flagSetting(all, 'chatAutoNoticeShown'),
      }
    },
    /** A blank key clears the saved one. */
    setApiKey: (key: string) => setText('kimiApiKey', key),
    /** A blank name restores the default model. */
    setModel: (model: string) => setText('kimiModel', model),
    setAutoApprove(enabled: boolean) {
      settings.update((all) => {
        if (enabled) Object.assign(all, { chatAutoApprove: true, chatAutoNoticeShown: true })
        else delete all.chatAutoApprove
      })
    },
  }
}
