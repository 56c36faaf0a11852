import type { RemoteState } from '../../host/git-remote/channels'
import type { StatusSnapshot } from '../../host/status/channels'
import { bridge } from '../bridge'
import { listen } from '../dom/listen'
import { dispatch, onPageEvent } from '../dom/page-events'
import { rowLabel } from '../widgets/row-label'
import { createStatusSegment } from './status-segment'
import { createThrottledRead } from './throttled-read'

const GIT_MIN_INTERVAL_MS = 15_000

/** Shows the current branch with its ahead and behind counts. Hidden when there is no branch. */
export function createBranchSegment() {
  let root: string | undefined
  let branch: string | null = null
  let remote: RemoteState | null = null
  const element = createStatusSegment('status-branch', '', () => dispatch('xpp:git-sync'))

  const readBranch = createThrottledRead(async () => {
    const newRoot = (await bridge.git.repository().catch(() => null))?.root ?? ''
    // A failed request means that git is unavailable.
    branch = await bridge.git.branch(newRoot).then(
      ({ current }) => current,
      () => null,
    )
    if (root !== undefined && root !== newRoot) {
      // The counts may be those of the other repository.
      remote = null
      readRemote({ force: true })
    }
    root = newRoot
    show()
  }, GIT_MIN_INTERVAL_MS)
  const readRemote = createThrottledRead(async () => {
    // Keep the last known counts if the request fails.
    remote = await bridge.gitRemote.state().then(
      (state) => (state.upstream ? state : null),
      () => remote,
    )
    show()
  }, GIT_MIN_INTERVAL_MS)

  bridge.gitRemote.onEvent(({ type }) => !['progress', 'prefs'].includes(type) && readRemote({ force: true }))
  onPageEvent('xpp:git-changed', readAll)
  listen(window, 'focus', readAll)
  show()
  readAll()

  return {
    element,
    /** Call this on every status push. Pushes are frequent during indexing, so reads are throttled then. */
    refresh({ aot }: StatusSnapshot) {
      readBranch({ force: !aot.indexing && !aot.progress })
      readRemote({ force: false })
    },
  }

  function readAll() {
    readBranch({ force: true })
    readRemote({ force: true })
  }

  function show() {
    element.hidden = branch === null
    if (branch === null) return
    const counts = remote ? ` ↑${remote.ahead} ↓${remote.behind}` : ''
    const upstream = remote ? ` vs ${remote.upstream} (↑ ahead / ↓ behind)` : ''
    element.replaceChildren(rowLabel(`⎇ ${branch}`), counts)
    element.title = `Git branch: ${branch}${upstream} — click to Sync (pull then push)`
  }
}
