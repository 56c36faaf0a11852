import { isRecord } from '@tarn-forge/common/is-record'
import type { StatusSnapshot } from '../../host/status/channels'
import { bridge } from '../bridge'
import { dispatch } from '../dom/page-events'
import { createPacedRead } from './paced-read'
import { createStatusSegment, showStatus } from './status-segment'

interface RemoteSummary {
  ahead: unknown
  behind: unknown
  upstream: string
}

const GIT_MIN_INTERVAL_MS = 15_000

/** The current branch and how it stands to its upstream; hidden while there is no branch. */
export function createBranchSegment() {
  let branch: string | null = null
  let remote: RemoteSummary | null = null
  const element = createStatusSegment('status-branch', '', () => dispatch('xpp:git-sync'))

  const readBranch = createPacedRead(async () => {
    // A failure means that there is no git to ask.
    branch = await bridge.git.branch().then(branchNameOf, () => null)
    show()
  }, GIT_MIN_INTERVAL_MS)
  const readRemote = createPacedRead(async () => {
    // After a failure the last counts are the best ones known.
    remote = await bridge.gitRemote.state().then(remoteSummaryOf, () => remote)
    show()
  }, GIT_MIN_INTERVAL_MS)

  bridge.gitRemote.onEvent(() => readRemote({ force: true }))
  show()
  readBranch({ force: true })
  readRemote({ force: true })

  return {
    element,
    /** For every status push. Those of a running index come many times a second and say nothing of git. */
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

function branchNameOf(answer: unknown): string | null {
  return isRecord(answer) && answer.isRepo && typeof answer.current === 'string' ? answer.current : null
}

function remoteSummaryOf(state: unknown): RemoteSummary | null {
  if (!isRecord(state) || !state.available || !state.isRepo) return null
  const { ahead, behind, upstream } = state
  return typeof upstream === 'string' && upstream !== '' ? { ahead, behind, upstream } : null
}
