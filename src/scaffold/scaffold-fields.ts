import type { ScaffoldFieldSpec } from '@tarn-forge/scaffolding'

/** Parses lines of `name:type[:@Label|:size]`. The host validates the names and types. */
export function parseScaffoldFields(text: string): ScaffoldFieldSpec[] {
  return text
    .split('\n')
    .filter((line) => line.trim() !== '')
    .map((line) => {
      const [name = '', type = 'string', ...others] = line.split(':')
      const rest = others.join(':').trim()
      // A label can also be plain text, or follow the size.
      const [, size, label] = /^(?:(\d+)\s*(?::|$))?\s*(.*)$/.exec(rest)!
      return {
        name: name.trim(),
        type: type.trim(),
        ...(label && { label }),
        ...(size && { stringSize: Number(size) }),
      }
    })
}
