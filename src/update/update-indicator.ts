/*
 * Turns a snapshot of the update state into the text, tone, tooltip and click action of the
 * status-bar segment. It keeps no state: the caller passes each new snapshot, hides the segment on
 * null, and remembers the action for the next click.
 */
import type { UpdateSnapshot } from '../../host/update/channels'
import type { StatusTone } from '../status-bar/status-texts'

export interface UpdateIndicator {
  text: string
  tone: StatusTone
  tooltip: string
  /**
   * With 'none' a click does nothing; 'open-releases' also needs the snapshot's `manualUrl`.
   */
  action: 'download' | 'install' | 'open-releases' | 'none'
}

/** Returns null for the states in which the user has nothing to do or to wait for. */
export function updateIndicatorModel({
  state,
  latestVersion,
  downloadPercent,
}: UpdateSnapshot): UpdateIndicator | null {
  switch (state) {
    case 'available':
      return {
        text: `⬆ Update v${latestVersion ?? '?'}`,
        tone: 'busy',
        tooltip: `Tarnforge v${latestVersion ?? '?'} is available — click to download in the background`,
        action: 'download',
      }
    case 'downloading':
      // Compares with null because 0 is a valid percentage: 0 gives "Downloading update 0%…", null
      // gives "Downloading update…".
      return {
        text: `⬆ Downloading update${downloadPercent === null ? '' : ` ${downloadPercent}%`}…`,
        tone: 'busy',
        tooltip: 'Downloading the update in the background…',
        action: 'none',
      }
    case 'ready':
      return {
        text: '⬆ Restart to update',
        tone: 'ok',
        tooltip: `Tarnforge${latestVersion ? ` v${latestVersion}` : ''} downloaded — click to restart and apply`,
        action: 'install',
      }
    case 'manual':
      return {
        text: '⬆ Update manually',
        tone: 'dim',
        tooltip:
          'This build cannot update itself — click to open the releases page and download the latest installer',
        action: 'open-releases',
      }
    // A state without a case of its own hides the segment.
    default:
      return null
  }
}
