import { createDebounce } from '@tarn-forge/common/debounce'
import { createLatest } from '@tarn-forge/common/latest'
import { bridge } from '../bridge'
import { listen } from '../dom/listen'
import { onPageEvent } from '../dom/page-events'
import { changedFileCount } from '../scm/change-count'

/** Status pushes and file changes come in bursts; git is queried once per burst. */
const REFRESH_DEBOUNCE_MS = 2000

/** Keeps the badge updated with the number of changed files, or null when there is no repository. */
export function startSourceControlBadge(setBadge: (count: number | null) => void): void {
  const latest = createLatest()
  const refresh = async () => {
    const isCurrent = latest.begin()
    const count = await countChangedFiles()
    if (isCurrent()) setBadge(count)
  }

  void refresh()
  listen(window, 'focus', () => void refresh())
  onPageEvent('xpp:git-changed', () => void refresh())
  const refreshSoon = createDebounce(refresh, REFRESH_DEBOUNCE_MS).schedule
  bridge.status.onUpdate(refreshSoon)
  bridge.fsops.onChanged(refreshSoon)
  // While the index of another metadata folder is built, status pushes come faster than they are debounced.
  bridge.context.onChanged(() => void refresh())
}

async function countChangedFiles(): Promise<number | null> {
  const status = await bridge.git.status().catch(() => null)
  return status?.isRepo ? changedFileCount(status) : null
}
