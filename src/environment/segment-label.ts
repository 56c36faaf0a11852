import { DEFAULT_LOCAL_PROFILE_NAME, type EnvironmentProfile } from '@tarn-forge/environment'

const LOCAL_ONEBOX = '⛁ Local OneBox'
const CLICK_TO_SWITCH = 'Click to switch environment'

export function environmentSegmentLabel(
  profiles: readonly EnvironmentProfile[],
  active: string,
): { text: string; tooltip: string } {
  const label = (text: string, lines: string[]) => ({ text, tooltip: lines.join('\n') })
  const profile = profiles.find(({ name }) => name === active)
  if (!profile)
    return label(profiles.length === 0 ? `${LOCAL_ONEBOX} (default)` : LOCAL_ONEBOX, [
      'Environment: Local OneBox (default)',
      'Root: XPP_AOT_ROOT > persisted aotRoot > default',
      'Click to manage environments',
    ])
  if (profile.kind === 'ude')
    return label(`☁ ${profile.name}`, [
      `Environment: ${profile.name} (UDE)`,
      `Dataverse: ${profile.dataverseUrl}`,
      `F&O: ${profile.fnoUrl}`,
      `Auth: ${profile.authProfile.method}`,
      CLICK_TO_SWITCH,
    ])
  return label(profile.name === DEFAULT_LOCAL_PROFILE_NAME ? LOCAL_ONEBOX : `⛁ ${profile.name}`, [
    `Environment: ${profile.name} (Local OneBox)`,
    `metadata root: ${profile.metadataRoot}`,
    ...(profile.aossUrl ? [`AOS: ${profile.aossUrl}`] : []),
    CLICK_TO_SWITCH,
  ])
}
