import type { Workbench } from '../workbench/workbench'
import { installQuickOpen } from './quick-open'

export function startQuickOpen({ commands, recentFiles, opener: { openUri, openAtLine } }: Workbench): void {
  installQuickOpen({ commandRegistry: commands, recentFiles, openUri, openAtLine })
}
