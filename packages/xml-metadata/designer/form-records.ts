// The results of the form pattern checks and the wireframe preview, as the views receive them.
import type { DesignerIssue } from './issues'

export interface PatternDiagnostic {
  severity: DesignerIssue['severity']
  code: string
  patternId: string
  message: string
  nodeName: string
  /** The display names from the design down to the node, joined by "/". */
  nodePath: string
}

export interface PatternSummary {
  errors: number
  warnings: number
  infos: number
}

/** One box of the wireframe. */
export interface FormPreviewNode {
  kind: 'form' | 'action-pane' | 'filter' | 'content' | 'navigation' | 'footer' | 'group' | 'control'
  label: string
  nodeName?: string
  children: FormPreviewNode[]
}

export type WidgetCategory = 'input' | 'display' | 'action' | 'container'
