// A session ends with the page that created it. The page acknowledges the output that it has parsed, and the host
// pauses a session that gets too far ahead.
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import { findProgram } from '@tarn-forge/process-runner'
import type { HostContext } from '../host-context'
import { whenPageIsGone } from '../shell/when-page-is-gone'
import { loadPty } from './load-pty'
import { detectProfiles } from './profiles'
import { createTerminalService } from './terminal-service'

/**
 * Connects the terminal service to the page's channels, to root switches and to the host's
 * shutdown.
 */
export function startTerminalService(
  { shell, router, status, rootSwitch }: HostContext,
  { getAotRoot }: { getAotRoot(): string },
): void {
  const service = createTerminalService({
    loadPty,
    detectProfiles: () => detectProfiles(findProgram),
    getRoot: getAotRoot,
    broadcast: router.broadcast,
  })

  router.handle('term:profiles', service.listProfiles)
  router.handle('term:create', async (from, request) => {
    const { profileId, cwd } = fieldsOf(request)
    const result = await service.create({ profileId: optionalString(profileId), cwd: optionalString(cwd) })
    // A refused create has no session to clean up. If the shell ended before the page went,
    // dispose finds no session and its refusal is dropped here.
    if (result.ok) whenPageIsGone(from, () => service.dispose(result.sessionId))
    return result
  })
  // Arguments are passed on as they arrive, because the service accepts unknown values and answers
  // a wrong type or size with a refusal.
  router.handle('term:write', (_from, sessionId, data) => service.write(sessionId, data))
  router.handle('term:resize', (_from, sessionId, columns, rows) => service.resize(sessionId, columns, rows))
  router.handle('term:dispose', (_from, sessionId) => service.dispose(sessionId))
  router.on('term:acknowledge', (_from, sessionId) => service.acknowledge(sessionId))

  rootSwitch.addStep(({ root }) => {
    // The service tells the page through its own broadcast. The count it returns decides whether
    // the status log gets a line too.
    const count = service.notifyRootChanged(root)
    if (count === 0) return
    status.logLine(
      'aot',
      `root switched under ${count} live terminal session(s) — they keep their original cwd; new sessions start in the new root`,
    )
  })
  // disposeAll works on variables it closes over, so it can be handed over without its object.
  shell.onWillQuit(service.disposeAll)
}
