import { bridge } from '../../bridge'

export interface IndexedName {
  name: string
  model: string
}

export interface IndexedMenu extends IndexedName {
  microsoft: boolean
}

/** A list that is requested once. */
export interface IndexLookup<Entry> {
  /** Undefined while loading, null if the index is unavailable. */
  entries?: Entry[] | null
  /** Never rejects; empty if the index is unavailable. */
  loaded: Promise<Entry[]>
}

const MAX_ROWS = 20_000

export function lookUpMenus(): IndexLookup<IndexedMenu> {
  return startLookup(listMenus())
}

function startLookup<Entry>(request: Promise<Entry[] | null>): IndexLookup<Entry> {
  const lookup: IndexLookup<Entry> = {
    // The step reports a failed request as "Index unavailable".
    loaded: request
      .catch(() => null)
      .then((entries) => {
        lookup.entries = entries
        return entries ?? []
      }),
  }
  return lookup
}

async function listElements(type: string): Promise<IndexedName[] | null> {
  const { ready, elements } = await bridge.aot.elements({ type, limit: MAX_ROWS })
  return ready ? elements.map(({ name, model }) => ({ name, model })) : null
}

async function listMenus(): Promise<IndexedMenu[] | null> {
  const [menus, { models }] = await Promise.all([listElements('AxMenu'), bridge.models.list()])
  const microsoftByModel = new Map(models.map(({ name, microsoft }) => [name.toLowerCase(), microsoft]))
  const isMicrosoft = (model: string) =>
    microsoftByModel.get(model.toLowerCase()) ?? model.startsWith('Application')
  return menus?.map((menu) => ({ ...menu, microsoft: isMicrosoft(menu.model) })) ?? null
}

export function toSuggestions(entries: IndexedName[]) {
  return entries.map(({ name, model }) => ({ value: name, detail: model }))
}
