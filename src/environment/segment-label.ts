/*
 * Builds the text and tooltip of the status-bar segment. There are three cases: the implicit
 * default environment, a UDE profile and a named OneBox profile; the first has to be tested before
 * the kind.
 */
import { DEFAULT_LOCAL_PROFILE_NAME } from '@tarn-forge/environment'
import type { ShownContext } from '../../host/environment/channels'

const LOCAL_ONEBOX = '⛁ Local OneBox'
export const DEFAULT_LABEL = `${LOCAL_ONEBOX} (default)`

/** Describes the open environment, and the folder that is open, even if the profile names another one by now. */
export function environmentSegmentLabel(
  { environment, root }: Pick<ShownContext, 'environment' | 'root'>,
  hasProfiles: boolean,
): { text: string; tooltip: string } {
  const { name } = environment
  // The tooltip ends with the open folder and the action in every case; `lines` come before them.
  const label = (text: string, lines: string[], action = 'Click to switch environment') => ({
    text,
    tooltip: [...lines, `metadata root: ${root}`, action].join('\n'),
  })
  // Only the implicit profile has no folder.
  if (!environment.metadataRoot)
    return label(
      hasProfiles ? LOCAL_ONEBOX : DEFAULT_LABEL,
      ['Environment: Local OneBox (default)', 'Root: XPP_AOT_ROOT > persisted aotRoot > default'],
      'Click to manage environments',
    )
  if (environment.kind === 'ude')
    return label(`☁ ${name}`, [
      `Environment: ${name} (UDE)`,
      `Dataverse: ${environment.dataverseUrl}`,
      `F&O: ${environment.fnoUrl}`,
      `Auth: ${environment.authProfile.method}`,
    ])
  // A profile with the default name is labeled without it, while one named "vm" gives "⛁ vm".
  return label(name === DEFAULT_LOCAL_PROFILE_NAME ? LOCAL_ONEBOX : `⛁ ${name}`, [
    `Environment: ${name} (Local OneBox)`,
    ...(environment.aossUrl ? [`AOS: ${environment.aossUrl}`] : []),
  ])
}
