import { createDebounce } from '@tarn-forge/common/debounce'
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { NameQuery } from '@tarn-forge/metadata-index/rows'
import { bridge } from '../bridge'
import type { Field } from './fields'
import { addSuggestions } from './suggestion-field'

const DEBOUNCE_MS = 80

/**
 * Suggests indexed names in a text field while the user types. `query` is called for each request, because what the
 * field may refer to can depend on other fields; undefined means that nothing can be suggested.
 */
export function suggestIndexedNames(
  field: Field<HTMLInputElement>,
  query: () => Omit<NameQuery, 'search'> | undefined,
): void {
  const suggestions = addSuggestions(field)
  const latest = createLatest()
  const debounce = createDebounce(() => void update().catch(reportUnexpected), DEBOUNCE_MS)
  field.control.addEventListener('focus', debounce.schedule)
  field.control.addEventListener('input', debounce.schedule)

  async function update() {
    const isCurrent = latest.begin()
    const wanted = query()
    const search = field.control.value.trim()
    const names = wanted ? await bridge.aot.suggestNames({ ...wanted, search }) : []
    if (isCurrent()) suggestions.set(names.map(({ name, detail }) => ({ value: name, detail })))
  }
}
