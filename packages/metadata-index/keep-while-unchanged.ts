import type { IndexHandle } from './store'

interface Version {
  state: string
  /** Whether the state was read in the current task. A task can ask for thousands of values. */
  isChecked: boolean
}

const versions = new WeakMap<IndexHandle, { read: () => string; current: Version }>()

/**
 * Returns a function that creates a value for an index and returns the same one until that index changes, through this
 * connection or another one. Use it for what depends on the index alone, and not on files or open documents.
 */
export function keepWhileUnchanged<T>(create: (index: IndexHandle) => T): (index: IndexHandle) => T {
  const kept = new WeakMap<IndexHandle, { version: Version; value: T }>()
  return (index) => {
    const version = versionOf(index)
    let known = kept.get(index)
    if (known?.version !== version) kept.set(index, (known = { version, value: create(index) }))
    return known.value
  }
}

/** Like `keepWhileUnchanged`, with a value for each key. The oldest values are dropped when there are too many. */
export function keepEachWhileUnchanged<T>(
  maxValues: number,
  create: (index: IndexHandle, key: string) => T,
): (index: IndexHandle, key: string) => T {
  const valuesOf = keepWhileUnchanged(() => new Map<string, { value: T }>())
  return (index, key) => {
    const values = valuesOf(index)
    let known = values.get(key)
    if (!known) {
      const [oldest] = values.keys()
      if (values.size >= maxValues) values.delete(oldest!)
      values.set(key, (known = { value: create(index, key) }))
    }
    return known.value
  }
}

/** Returns the same object until the index changes. */
function versionOf(index: IndexHandle): Version {
  let known = versions.get(index)
  if (!known) {
    const read = createStateReader(index)
    versions.set(index, (known = { read, current: { state: read(), isChecked: false } }))
  }
  if (!known.current.isChecked) {
    const state = known.read()
    if (state !== known.current.state) known.current = { state, isChecked: true }
    const { current } = known
    current.isChecked = true
    queueMicrotask(() => {
      current.isChecked = false
    })
  }
  return known.current
}

/** Another thread writes the source code, so its file has a version of its own. */
function createStateReader({ db }: IndexHandle): () => string {
  const own = db.prepare<[], number>('SELECT total_changes()').pluck()
  const others = ['main', 'sources'].map((schema) =>
    db.prepare<[], number>(`PRAGMA ${schema}.data_version`).pluck(),
  )
  return () => [own, ...others].map((statement) => statement.get()).join(' ')
}
