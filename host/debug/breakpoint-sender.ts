import { normalize } from 'node:path'
import { canonicalUriToFsPath } from '@tarn-forge/common/canonical-file-uri'
import { messageOf } from '@tarn-forge/common/ipc-result'
import type { DebugProtocol } from '@vscode/debugprotocol'
import type { BreakpointsSnapshot, DebugRequestResult, StoredBreakpoint } from './channels'

interface Dependencies {
  storedFiles(): BreakpointsSnapshot['files']
  request(args: DebugProtocol.SetBreakpointsArguments): Promise<DebugRequestResult>
  onFailure(error: string): void
}

/**
 * Returns a function that sends a debug adapter the breakpoints of every file that have changed since its last call.
 * All requests are written at once, so that a request made after the call reaches the adapter after them.
 */
export function createBreakpointSender({ storedFiles, request, onFailure }: Dependencies) {
  const sent = new Map<string, string>()

  return async function sendChanges(): Promise<void> {
    let files: BreakpointsSnapshot['files']
    try {
      files = storedFiles()
    } catch (error) {
      // The program runs without them, until a page could load them and syncs.
      return onFailure(messageOf(error))
    }
    await Promise.all(
      [...new Set([...Object.keys(files), ...sent.keys()])].map((uri) => send(uri, files[uri])),
    )
  }

  async function send(uri: string, stored: StoredBreakpoint[] = []) {
    const storedPath = canonicalUriToFsPath(uri)
    const breakpoints = stored.filter(({ enabled }) => enabled).map(toSourceBreakpoint)
    const content = JSON.stringify(breakpoints)
    if (storedPath === null || sent.get(uri) === content) return
    sent.set(uri, content)
    // Adapters may compare paths as texts, so they get the system's separators.
    const path = normalize(storedPath)
    const result = await request({ source: { path }, breakpoints })
    if (!result.ok) onFailure(`setBreakpoints ${path}: ${result.reason}`)
  }
}

function toSourceBreakpoint({
  line,
  programLine = line,
  condition,
  hitCondition,
  logMessage,
}: StoredBreakpoint) {
  return { line: programLine, condition, hitCondition, logMessage }
}
