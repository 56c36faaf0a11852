/*
 * Decides whether the running version's release notes still have to be shown, and finds their
 * text. The version last marked as seen is kept in the settings, and a newer running version makes
 * the notes pending. The text comes from a changelog file in the install folder, or from a generic
 * text if pending notes have no file.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { textSetting } from '../settings/envelope'
import type { SettingsFile } from '../settings/settings-file'
import type { WhatsNewInfo } from './channels'
import { RELEASES_URL } from './installation'
import { compareVersions, parseVersion } from './versions'

/** Serves the release notes of the running version and remembers that they were seen. */
export function createWhatsNew(
  version: string,
  installFolder: string,
  settings: Pick<SettingsFile, 'load' | 'update'>,
) {
  return {
    async getWhatsNewPending(includeSeen: boolean): Promise<WhatsNewInfo> {
      // An empty setting becomes null, which `whatsNewPending` takes to mean that nothing has been
      // seen yet.
      const lastSeenVersion = textSetting(settings.load(), 'lastSeenVersion') || null
      const pending = whatsNewPending(version, lastSeenVersion)
      const info = { pending, version, lastSeenVersion }
      const markdown = pending || includeSeen ? await readChangelog(installFolder, version) : null
      if (markdown !== null) return { ...info, markdown, source: 'file' }
      if (pending) return { ...info, markdown: genericWhatsNewMarkdown(version), source: 'fallback' }
      return { ...info, markdown: null, source: null }
    },

    markWhatsNewSeen() {
      try {
        settings.update((all) => Object.assign(all, { lastSeenVersion: version }))
        return { ok: true, version } as const
      } catch (error) {
        return { ...refuse(messageOf(error)), version }
      }
    },
  }
}

/**
 * With 2.1.0 last seen, 2.1.1 is pending, but 2.1.0 and 2.0.9 are not, so a downgrade isn't
 * announced.
 */
function whatsNewPending(version: string, lastSeen: string | null): boolean {
  return version !== '' && (!lastSeen || compareVersions(version, lastSeen) > 0)
}

/**
 * Patch releases share a file: "2.1.3" and "2.1.0" both give "CHANGELOG-v2.1.md", and "3" gives
 * "CHANGELOG-v3.0.md".
 */
function changelogFileName(version: string): string {
  const [major, minor = 0] = parseVersion(version)
  return `CHANGELOG-v${major}.${minor}.md`
}

/**
 * The first folder that has the file wins. A read error counts as a missing file, so the search
 * goes on and may end in null.
 */
async function readChangelog(installFolder: string, version: string): Promise<string | null> {
  for (const parent of ['dist', '.', 'resources']) {
    const path = join(installFolder, parent, 'changelogs', changelogFileName(version))
    const bytes = await readFile(path).catch(() => null)
    // TextDecoder drops a byte order mark, which would hide the first heading.
    if (bytes) return new TextDecoder().decode(bytes)
  }
  return null
}

function genericWhatsNewMarkdown(version: string): string {
  return `# What's new in Tarnforge v${version}

This release ships incremental improvements to Tarnforge, the standalone
IDE for Microsoft D365 F&O X++ development.

- Stability and performance fixes across the workbench, indexer, and language server
- Continued polish of the workbench shell and the developer workflow

A detailed changelog was not bundled with this build — see the release notes at
<${RELEASES_URL}> for the full list of changes.
`
}
