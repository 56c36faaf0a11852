import {
  CompletionItemKind,
  type Diagnostic,
  DiagnosticSeverity,
  type DocumentSymbol,
  SymbolKind,
} from 'vscode-languageserver/node'
import type { SyntaxDiagnostic, XppSymbol } from './analyze'
import type { BestPracticeFinding, Severity } from './best-practices'
import type { XppCompletionItem } from './completion'

const LSP_SEVERITY: Record<Severity, DiagnosticSeverity> = {
  error: DiagnosticSeverity.Error,
  warning: DiagnosticSeverity.Warning,
  information: DiagnosticSeverity.Information,
  hint: DiagnosticSeverity.Hint,
}

const SYMBOL_KIND: Record<XppSymbol['kind'], SymbolKind> = {
  class: SymbolKind.Class,
  interface: SymbolKind.Interface,
  enum: SymbolKind.Enum,
  enumMember: SymbolKind.EnumMember,
  method: SymbolKind.Method,
  field: SymbolKind.Field,
}

export const COMPLETION_KIND: Record<XppCompletionItem['kind'], CompletionItemKind> = {
  keyword: CompletionItemKind.Keyword,
  variable: CompletionItemKind.Variable,
  field: CompletionItemKind.Field,
  method: CompletionItemKind.Method,
  class: CompletionItemKind.Class,
  table: CompletionItemKind.Struct,
  enum: CompletionItemKind.Enum,
  enumMember: CompletionItemKind.EnumMember,
  edt: CompletionItemKind.TypeParameter,
}

export function syntaxError({ start, end, message }: SyntaxDiagnostic): Diagnostic {
  return { range: { start, end }, severity: DiagnosticSeverity.Error, source: 'xpp', message }
}

export function bestPracticeWarning(finding: BestPracticeFinding): Diagnostic {
  const { start, end, severity, code, message } = finding
  return { range: { start, end }, severity: LSP_SEVERITY[severity], source: 'xpp-bp', code, message }
}

export function toDocumentSymbol({ name, kind, start, end, children }: XppSymbol): DocumentSymbol {
  return {
    // Clients drop the whole outline when one name is empty, as it is while a class is being typed.
    name: name || '(anonymous)',
    kind: SYMBOL_KIND[kind],
    range: { start, end },
    selectionRange: { start, end },
    children: children.map(toDocumentSymbol),
  }
}
