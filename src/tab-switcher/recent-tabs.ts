import type { EditorGroup } from '../editor/editor-group'
import type { Rename } from '../files/rename'

/** Tracks the documents of each editor group in most-recently-used order. */
export function createRecentTabs() {
  let order: { groupId: number; uri: string }[] = []
  return {
    touch(groupId: number, uri: string) {
      order = [{ groupId, uri }, ...order.filter((other) => other.groupId !== groupId || other.uri !== uri)]
    },
    followRename({ newUriOf }: Rename) {
      order = order.map(({ groupId, uri }) => ({ groupId, uri: newUriOf(uri) ?? uri }))
    },
    /** The first group gets the tabs of the second when that is closed. */
    joinGroups() {
      order = order.map(({ uri }) => ({ groupId: 1, uri }))
    },
    /** Returns the tabs of a group: the active one, then the others in most-recently-used order. */
    tabsOf({ id, tabs }: Pick<EditorGroup, 'id' | 'tabs'>): string[] {
      const open = tabs.uris()
      const used = order.filter(({ groupId }) => groupId === id).map(({ uri }) => uri)
      return [...new Set([tabs.activeUri() ?? [], used, open].flat())].filter((uri) => open.includes(uri))
    },
  }
}
