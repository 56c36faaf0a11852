import { type Checklist, createChecklist } from '../widgets/checklist'
import { activePackage } from './model-names'

interface PackageChecklistOptions {
  id: string
  rowClass: string
  /** What is checked at first. Without it, the package of the active model. */
  checked?: readonly string[]
  onChange?: () => void
}

/**
 * The list from which builds and deployable packages are chosen. Until the user checks something himself, typing a
 * package's name, or a filter that leaves one package, chooses it, so that a name and Enter are enough. What the
 * filter hides isn't chosen.
 */
export async function createPackageChecklist(
  names: readonly string[],
  { id, rowClass, checked, onChange = () => {} }: PackageChecklistOptions,
): Promise<Checklist> {
  const initial = new Set(
    checked?.some((name) => names.includes(name)) ? checked : await defaultChoice(names),
  )
  let isChosenByUser = false
  const list = createChecklist({
    id,
    label: 'Packages',
    filter: { id: `${id}-filter`, placeholder: 'filter packages…' },
    emptyText: 'No packages found.',
    onChange() {
      isChosenByUser = true
      onChange()
    },
    onFilter(shown, query) {
      if (isChosenByUser) return
      const named = shown.length === 1 ? shown : shown.filter((name) => name.toLowerCase() === query)
      list.setChecked(new Set(named.length > 0 ? named : shown.filter((name) => initial.has(name))))
      onChange()
    },
  })
  list.setItems(names.map((value) => ({ value, checked: initial.has(value), className: rowClass })))
  return list
}

async function defaultChoice(names: readonly string[]): Promise<string[]> {
  const name = names.length === 1 ? names[0] : await activePackage().catch(() => undefined)
  return name === undefined ? [] : [name]
}
