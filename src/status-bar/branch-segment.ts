import { isRecord } from '@tarn-forge/common/is-record'
import type { StatusSnapshot } from '../../host/status/channels'
import { bridge } from '../bridge'
import { dispatch } from '../dom/page-events'
import { createStatusSegment, showStatus } from './status-segment'
import { createThrottledRead } from './throttled-read'

interface RemoteSummary {
  ahead: unknown
  behind: unknown
  upstream: string
}

const GIT_MIN_INTERVAL_MS = 15_000

/** Shows the current branch with its ahead and behind counts. Hidden when there is no branch. */
export function createBranchSegment() {
  let branch: string | null = null
  let remote: RemoteSummary | null = null
  const element = createStatusSegment('status-branch', '', () => dispatch('xpp:git-sync'))

  const readBranch = createThrottledRead(async () => {
    // A failed request means that git is unavailable.
    branch = await bridge.git.branch().then(branchNameOf, () => null)
    show()
  }, GIT_MIN_INTERVAL_MS)
  const readRemote = createThrottledRead(async () => {
    // Keep the last known counts if the request fails.
    remote = await bridge.gitRemote.state().then(remoteSummaryOf, () => remote)
    show()
  }, GIT_MIN_INTERVAL_MS)

  bridge.gitRemote.onEvent(() => readRemote({ force: true }))
  show()
  readBranch({ force: true })
  readRemote({ force: true })

  return {
    element,
    /** Call this on every status push. Pushes are frequent during indexing, so reads are throttled then. */
    refresh({ aot }: StatusSnapshot) {
      readBranch({ force: !aot.indexing && !aot.progress })
      readRemote({ force: false })
    },
  }

  function show() {
    element.hidden = branch === null
    if (branch === null) return
    const counts = remote ? ` ↑${remote.ahead} ↓${remote.behind}` : ''
    const upstream = remote ? ` vs ${remote.upstream} (↑ ahead / ↓ behind)` : ''
    showStatus(element, `⎇ ${branch}${counts}`)
    element.title = `Git branch: ${branch}${upstream} — click to Sync (pull then push)`
  }
}

function branchNameOf(response: unknown): string | null {
  return isRecord(response) && response.isRepo && typeof response.current === 'string'
    ? response.current
    : null
}

function remoteSummaryOf(state: unknown): RemoteSummary | null {
  if (!isRecord(state) || !state.available || !state.isRepo) return null
  const { ahead, behind, upstream } = state
  return typeof upstream === 'string' && upstream !== '' ? { ahead, behind, upstream } : null
}
