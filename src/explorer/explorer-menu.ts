import { type MenuRow, openContextMenu } from '../widgets/context-menu'

const CLASSES = { menu: 'aot-context-menu', item: 'aot-context-item', separator: 'aot-context-sep' }

/** Opens an explorer context menu, closing any other one. */
export function showExplorerMenu(x: number, y: number, rows: MenuRow[], id = 'aot-context-menu'): void {
  openContextMenu({ x, y, rows, id, classes: CLASSES })
}
