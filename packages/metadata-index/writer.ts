/*
 * Turns what was read from a metadata file into rows of the index, and removes those rows again.
 * The file's id ties them together: the element, its methods, parts, enum values, event handlers,
 * property words and model descriptor are all stored under it. `folder` and `addFile` supply that
 * id for a new file; for a changed one, `clearContents` has to run before content is added again.
 * The model of a folder comes from a snapshot of the `models` table, which `assignModels` renews
 * and applies to the stored folders and elements.
 */
import type { ReadVersion } from './element-file'
import type { Element } from './element-xml'
import { createModelFinder, type Descriptor } from './models'
import type { SourcePriority } from './source-indexer'
import type { WritableIndex } from './store'
import { isTestAttribute, parseExtendsTarget, readMethodHeader, readSubscription } from './xpp-header'

export interface IndexedFolder {
  id: number
  /** Below the metadata root, with "/". */
  path: string
  model: string
}

/** How a file stores its X++, as in the column `code`. */
export type Code = 0 | 1 | 2
/**
 * `updateMissingSources` selects only files with a code above 0, so it passes over files marked
 * with this value.
 */
export const NO_CODE = 0
export const CODE_IN_SECTIONS = 1
export const ESCAPED_CODE = 2

/** Writes the rows of individual files. The caller must wrap the calls in a transaction. */
export type IndexWriter = ReturnType<typeof createIndexWriter>

/** So many names are remembered to skip those that were just written. */
const MAX_WRITTEN_NAMES = 100_000

export function createIndexWriter({ db, sources }: WritableIndex, priority: SourcePriority) {
  const selectFolder = db.prepare<[string], IndexedFolder>(
    'SELECT id, path, model FROM folders WHERE path = ?',
  )
  const insertFolder = db.prepare('INSERT INTO folders (path, model) VALUES (?, ?)')
  const insertFile = db.prepare('INSERT INTO files (folder_id, name) VALUES (?, ?)')
  // Setting `is_read` also takes the file out of the queue of `readStructures`.
  const updateFile = db.prepare(
    'UPDATE files SET is_read = 1, size = ?, modified = ?, changed = ?, code = ? WHERE id = ?',
  )
  // Name and type rarely change; skipping the update then leaves the SQL indexes untouched.
  const insertElement = db.prepare(
    `INSERT INTO elements (id, name, type, model, file_path) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (id) DO UPDATE SET name = excluded.name, type = excluded.type
     WHERE name <> excluded.name COLLATE BINARY OR type <> excluded.type COLLATE BINARY`,
  )
  const completeElement = db.prepare(
    'UPDATE elements SET name_line = ?, name_column = ?, base_class = ?, declaration = ? WHERE id = ?',
  )
  const insertMethod = db.prepare('INSERT INTO methods VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)')
  const insertPart = db.prepare('INSERT INTO subelements VALUES (?, ?, ?, ?, ?, ?)')
  const insertEnumValue = db.prepare('INSERT INTO enum_values VALUES (?, ?, ?, ?, ?)')
  const insertHandler = db.prepare('INSERT INTO event_handlers VALUES (?, ?, ?, ?, ?, ?, ?, ?)')
  const insertName = db.prepare('INSERT OR IGNORE INTO names (name) VALUES (?)')
  const insertType = db.prepare('INSERT OR IGNORE INTO types VALUES (?, ?)')
  const insertPropertyWords = db.prepare('INSERT INTO property_words (rowid, properties) VALUES (?, ?)')
  const insertModel = db.prepare('INSERT INTO models VALUES (?, ?, ?, ?, ?, ?, ?, ?)')
  const insertReference = db.prepare('INSERT INTO model_references VALUES (?, ?, ?)')
  // Each statement takes the file's id, which is also the element's id and the rowid of its
  // property words. The `elements` row isn't among them, so it survives when a file is cleared to
  // be read again.
  const clearContents = [
    'DELETE FROM methods WHERE element_id = ?',
    'DELETE FROM subelements WHERE element_id = ?',
    'DELETE FROM enum_values WHERE element_id = ?',
    'DELETE FROM event_handlers WHERE element_id = ?',
    'DELETE FROM property_words WHERE rowid = ?',
    'DELETE FROM model_references WHERE file_id = ?',
    'DELETE FROM models WHERE file_id = ?',
  ].map((sql) => db.prepare<[number]>(sql))
  const deleteElement = db.prepare('DELETE FROM elements WHERE id = ?')
  const deleteFolder = db.prepare('DELETE FROM folders WHERE id = ?')
  const deleteFile = db.prepare('DELETE FROM files WHERE id = ?')

  // Index 0 holds the types of elements, index 1 those of parts, matching `isPart`.
  const writtenTypes = [new Set<string>(), new Set<string>()] as const
  const writtenNames = new Set<string>()
  // The lookup reads `models` just once, so descriptors added later count only after
  // `assignModels` has replaced it.
  let modelOf = createModelLookup()

  return {
    folder(path: string): IndexedFolder {
      // A known folder comes back with its stored model, which isn't computed anew here.
      const known = selectFolder.get(path)
      if (known) return known
      const model = modelOf(path)
      return { id: Number(insertFolder.run(path, model).lastInsertRowid), path, model }
    },

    /** Returns the new file's id. */
    addFile(folder: IndexedFolder, name: string): number {
      return Number(insertFile.run(folder.id, name).lastInsertRowid)
    },

    // Also works for an id that is no longer in `files`: the deletes match nothing, and the
    // request to `sources` still goes out. `updateMissingSources` relies on this. Entries in
    // `names` and `types` stay, as other files can share them.
    removeFile(id: number) {
      for (const clear of clearContents) clear.run(id)
      deleteElement.run(id)
      deleteFile.run(id)
      sources.update({ id, path: null, isEscaped: false }, priority)
    },

    /** Deletes all rows derived from the file's content, except its source code. */
    clearContents(id: number) {
      for (const clear of clearContents) clear.run(id)
    },

    /** Without a version, the next sweep reads the file again. */
    markRead(id: number, version: ReadVersion | null, code: Code = NO_CODE) {
      // A null version stores a null size, which also makes `updateMissingSources` pass over the
      // file.
      updateFile.run(version?.size ?? null, version?.modified ?? null, version?.changed ?? null, code, id)
    },

    addElement(id: number, folder: IndexedFolder, fileName: string, type: string, name: string) {
      insertElement.run(id, name, type, folder.model, filePath(folder, fileName))
      addType(type, 0)
    },

    removeElement(id: number) {
      deleteElement.run(id)
    },

    /** Writes the element's methods, parts, enum values, base class and event handlers. */
    addStructure(id: number, element: Element) {
      // The element's row must already exist, because its position, base class and declaration are
      // set by an update. The other rows are plain inserts, so those of an earlier read have to be
      // cleared first.
      const { at, declaration } = element
      const baseClass = element.type === 'AxClass' && declaration ? parseExtendsTarget(declaration) : null
      completeElement.run(at.line, at.column, baseClass, declaration, id)
      // Counts across the whole element, not per method: if the first method has two subscriptions
      // and the next has one, they get 0, 1 and 2.
      let handlers = 0
      if (element.methods.length > 0) addType('Method', 1)
      if (element.enumValues.length > 0) addType('AxEnumValue', 1)
      element.methods.forEach((method, ordinal) => {
        const { signature, modifiers, attributes } = readMethodHeader(method.source)
        const isTest = attributes.some(isTestAttribute) ? 1 : 0
        const { line, column } = method.at
        insertMethod.run(id, ordinal, method.name, signature, modifiers, method.line, line, column, isTest)
        for (const attribute of attributes) {
          const event = readSubscription(attribute)
          if (!event) continue
          insertHandler.run(
            id,
            handlers++,
            method.name,
            method.line,
            event.attribute,
            event.target,
            event.subTarget,
            event.event,
          )
        }
      })
      element.parts.forEach(({ name, type, at }, ordinal) => {
        insertPart.run(id, ordinal, name, type, at.line, at.column)
        addType(type, 1)
      })
      element.enumValues.forEach(({ name, at }, ordinal) => {
        insertEnumValue.run(id, ordinal, name, at.line, at.column)
      })
    },

    addPropertyWords(id: number, words: string) {
      insertPropertyWords.run(id, words)
    },

    addName(name: string) {
      if (writtenNames.has(name)) return
      // Emptying the full set bounds its memory. With 100,000 names held, the next new one clears
      // it and becomes its sole entry; a forgotten name that comes again costs one more insert,
      // which `OR IGNORE` drops.
      if (writtenNames.size === MAX_WRITTEN_NAMES) writtenNames.clear()
      writtenNames.add(name)
      insertName.run(name)
    },

    addModel(id: number, folder: IndexedFolder, fileName: string, descriptor: Descriptor) {
      const { name, module, publisher, layer, display_name, version } = descriptor
      insertModel.run(id, name, module, filePath(folder, fileName), publisher, layer, display_name, version)
      descriptor.moduleReferences.forEach((reference, ordinal) => {
        insertReference.run(id, ordinal, reference)
      })
    },

    removeFolder(id: number) {
      deleteFolder.run(id)
    },

    /** Recomputes which model owns each folder. Call it after descriptors were added, changed or removed. */
    assignModels() {
      // Has to come first, since the old lookup would still compare the folders with the earlier
      // descriptors.
      modelOf = createModelLookup()
      const changed = db
        .prepare<[], IndexedFolder>('SELECT id, path, model FROM folders')
        .all()
        .filter(({ path, model }) => modelOf(path) !== model)
      for (const { id, path } of changed) {
        db.prepare('UPDATE folders SET model = ? WHERE id = ?').run(modelOf(path), id)
        // Elements carry a copy of their folder's model, so both tables have to change together.
        db.prepare(
          'UPDATE elements SET model = ? WHERE id IN (SELECT id FROM files WHERE folder_id = ?)',
        ).run(modelOf(path), id)
      }
    },
  }

  function addType(type: string, isPart: 0 | 1) {
    if (writtenTypes[isPart].has(type)) return
    writtenTypes[isPart].add(type)
    insertType.run(type, isPart)
  }

  /** Returns a function from a folder's path to its model, as the descriptors spell it: a folder's case can differ. */
  function createModelLookup(): (folderPath: string) => string {
    const rows = db
      .prepare<[], { name: string; descriptor_path: string }>('SELECT name, descriptor_path FROM models')
      .all()
    const names = new Map(rows.map(({ name }) => [name.toLowerCase(), name]))
    const findModel = createModelFinder(rows.map(({ descriptor_path }) => descriptor_path))
    return (folderPath) => {
      const model = findModel(folderPath)
      // If the path yields `fleet` and a descriptor has the name `Fleet`, the result is `Fleet`.
      // Without such a descriptor, the model keeps the spelling that `findModel` returned.
      return names.get(model.toLowerCase()) ?? model
    }
  }
}

/**
 * The root folder has an empty path, and joining it like the others would put a slash in front of
 * the file's name.
 */
function filePath(folder: IndexedFolder, fileName: string): string {
  return folder.path === '' ? fileName : `${folder.path}/${fileName}`
}
