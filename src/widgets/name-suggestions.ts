import { createDebounce } from '@tarn-forge/common/debounce'
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { NameQuery } from '@tarn-forge/metadata-index/rows'
import { bridge } from '../bridge'
import { typeLabel } from '../explorer/type-label'
import type { Field } from './fields'
import { addSuggestions, type Suggestions } from './suggestion-field'

/**
 * Returns which names fit, or undefined if nothing can be suggested. `separator` is the character in front of the
 * entry that is being typed.
 */
export type NameSource = (separator: string) => Omit<NameQuery, 'search'> | undefined

const DEBOUNCE_MS = 80

/**
 * Suggests indexed names in a text field while the user types. `query` is called for each request, because what the
 * field may refer to can depend on other fields. For `separators`, see `addSuggestions`.
 */
export function suggestIndexedNames(
  field: Pick<Field<HTMLInputElement>, 'element' | 'control'>,
  query: NameSource,
  separators?: string,
): Pick<Suggestions, 'taken'> {
  const suggestions = addSuggestions(field, separators)
  const latest = createLatest()
  const debounce = createDebounce(() => void update().catch(reportUnexpected), DEBOUNCE_MS)
  field.control.addEventListener('focus', debounce.schedule)
  field.control.addEventListener('input', debounce.schedule)
  return suggestions

  async function update() {
    const isCurrent = latest.begin()
    const { text: search, separator } = suggestions.entry()
    const wanted = query(separator)
    const names = wanted ? await bridge.aot.suggestNames({ ...wanted, search }) : []
    if (!isCurrent()) return
    suggestions.set(
      names.map(({ name, type, detail }) => {
        return { value: name, type, detail: type ? `${typeLabel(type).word}, ${detail}` : detail }
      }),
    )
  }
}
