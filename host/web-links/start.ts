/*
 * Answers two requests: one for the web client's base URL, the other to open a link under it. A
 * link must pass a type check and then the test against the current base before it reaches the
 * shell, and refusals are logged in one place.
 */
import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { fieldsOf } from '@tarn-forge/common/type-guards'
import type { HostContext } from '../host-context'
import { isAllowedWebLink, resolveWebClientBaseUrl } from './web-client-base'

/** Opens links to the web client of the active environment, which is looked up again for every link. */
export function startWebLinksService({
  router,
  openContext,
  shell,
  status,
}: Pick<HostContext, 'router' | 'openContext' | 'shell' | 'status'>): void {
  router.handle('weblinks:base', () => ({ ok: true, ...currentBase() }))
  router.handle('weblinks:open', async (_from, request) => {
    const result = await open(request)
    if (!result.ok) status.logLine('aot', `weblinks:open ${result.reason}`)
    return result
  })

  // A function, not a value, so that a switch of environment takes effect at the next request.
  const currentBase = () => resolveWebClientBaseUrl(openContext.current().environment)

  async function open(request: unknown) {
    const { url } = fieldsOf(request)
    if (typeof url !== 'string') return refuse('weblinks:open expects exactly { url: string }')
    const { baseUrl } = currentBase()
    if (!isAllowedWebLink(url, baseUrl)) {
      return refuse(
        `refused: ${JSON.stringify(url)} is not under the active environment's web client (${baseUrl}) — deep links are only opened on the configured environment`,
      )
    }
    try {
      // A rejection becomes a refusal, so the handler above logs it like the others.
      await shell.openLink(url)
      return { ok: true } as const
    } catch (error) {
      return refuse(`opening the link in the browser failed: ${messageOf(error)}`)
    }
  }
}
