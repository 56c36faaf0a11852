/*
 * Turns commands, recent files, index elements and search hits into rows of the quick-open list.
 * parsePaletteInput decides from the typed text whether commands or files are wanted, and a
 * separate function builds the rows for each source. The rows share one union and are told apart
 * by kind. Commands, elements and searches without a result give a message row, while an empty
 * list of recent files gives no rows.
 */
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import fileIcon from '@vscode/codicons/src/icons/file.svg?raw'
import type { MetadataSearchReply } from '../../host/aot/channels'
import type { CommandRegistry, CommandSpec } from '../commands/command-registry'
import { fileBaseName } from '../editor/file-uri'
import { uriLabelParts } from '../editor/uri-label'
import { elementLabel } from '../explorer/element-label'
import { searchHitLabel, searchHitType } from '../explorer/search-hit-label'
import { suggestedQueries } from '../explorer/suggested-queries'
import { typeLabel } from '../explorer/type-label'
import type { Icon } from '../widgets/icon'
import { rankCommands } from './rank-commands'
import type { RecentFile } from './recent-files'

/** One row of the list. Sections and messages can't be chosen. */
export type QuickOpenItem =
  | { kind: 'section'; label: string }
  | { kind: 'message'; label: string }
  | ({ kind: 'recent'; uri: string } & FileRow)
  | ({ kind: 'file'; relPath: string; line?: number } & FileRow)
  | { kind: 'search'; label: string; query: string }
  | { kind: 'command'; label: string; command: CommandSpec; enabled: boolean }

interface FileRow {
  icon: Icon
  label: string
  detail: string
  /** The path, shown in the tooltip. */
  path: string
}

/**
 * Limits commands and search hits. recentItems and elementItems show as many rows as they are
 * given.
 */
export const QUICK_OPEN_MAX_ROWS = 20

/** Input that starts with ">" searches commands; anything else searches files. */
export function parsePaletteInput(text: string): { mode: 'commands' | 'files'; query: string } {
  // A lone ">" matches with an empty query, so the test below compares with undefined instead of
  // testing for an empty text. "> build" gives commands with "build"; "build" has no match and
  // stays a file query, unchanged.
  const [, query] = /^\s*>\s*(.*)$/s.exec(text) ?? []
  return query === undefined ? { mode: 'files', query: text } : { mode: 'commands', query }
}

export function commandItems(
  all: readonly CommandSpec[],
  isEnabled: CommandRegistry['isEnabled'],
  query: string,
  recentIds: readonly string[],
): QuickOpenItem[] {
  // Duplicates go before the ranking, so they don't use up places within the row limit.
  const commands = rankCommands(firstOfEachTitle(all), query, recentIds, QUICK_OPEN_MAX_ROWS)
  if (commands.length === 0) return [message('no matching commands')]
  return commands.map((command) => ({
    kind: 'command',
    label: command.title,
    command,
    enabled: isEnabled(command),
  }))
}

/** Some commands are registered twice, such as "Build Project" and "X++: Build Project". */
function firstOfEachTitle(all: readonly CommandSpec[]): CommandSpec[] {
  // The prefix is removed from the key only, so the command keeps its own title. The first one
  // registered wins, and the map keeps the order of registration.
  const byTitle = new Map<string, CommandSpec>()
  for (const command of all) {
    const title = command.title.replace(/^X\+\+: /, '')
    if (!byTitle.has(title)) byTitle.set(title, command)
  }
  return [...byTitle.values()]
}

export function recentItems(files: readonly RecentFile[]): QuickOpenItem[] {
  if (files.length === 0) return []
  const rows = files.map(({ uri, label }) => {
    const { folder } = uriLabelParts(uri)
    const type = fileBaseName(folder)
    // A folder named like AxClass, with a capital after "Ax", is taken as an element type and
    // gives its icon. Other folders get the plain file icon.
    const icon = /^Ax[A-Z]/.test(type) ? typeLabel(type).icon : { svg: fileIcon }
    return { kind: 'recent' as const, icon, label, detail: folder, path: folder, uri }
  })
  return [{ kind: 'section', label: 'recently opened' }, ...rows]
}

export function elementItems({ ready, elements }: { ready: boolean; elements: IndexElementRow[] }) {
  const rows = elements.map((element) => ({
    kind: 'file' as const,
    ...searchHitType({ element }),
    label: elementLabel(element),
    path: element.file_path,
    relPath: element.file_path,
  }))
  return withNotices(rows, !ready)
}

export function searchItems(query: string, { hits, partial, error }: MetadataSearchReply): QuickOpenItem[] {
  const rows = hits.slice(0, QUICK_OPEN_MAX_ROWS).map((hit) => {
    const [label, snippet] = searchHitLabel(hit)
    const { icon, detail } = searchHitType(hit)
    return {
      kind: 'file' as const,
      icon,
      label,
      detail: `${detail}${snippet}`,
      path: hit.aotPath,
      relPath: hit.filePath,
      // The element itself has no line of its own, so an open document keeps its cursor position.
      line: hit.via === 'element' && !hit.subelement ? undefined : hit.line,
    }
  })
  // Only a search that worked and found nothing leads to suggestions. They follow the "no results"
  // row.
  const suggestions = hits.length === 0 && !error ? suggestedQueries(query) : []
  return [
    ...withNotices(rows, partial, error),
    ...suggestions.map((suggestion) => ({ kind: 'search' as const, ...suggestion })),
  ]
}

export const message = (label: string): QuickOpenItem => ({ kind: 'message', label })

/**
 * The index notice comes first and can stand above rows or above the message that there are none.
 */
function withNotices(rows: QuickOpenItem[], partial: boolean, error?: string): QuickOpenItem[] {
  const nothing = message(error ? `search unavailable: ${error}` : 'no results')
  return [
    ...(partial ? [message('index still building — results may be partial')] : []),
    ...(rows.length > 0 ? rows : [nothing]),
  ]
}
