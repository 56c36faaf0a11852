/** Raised with every change below; an index with another number is built anew. */
export const INDEX_SCHEMA_VERSION = 2

// One row of `files` stands for every XML file below the metadata root; an element has the id of its file.
// The tables elements, methods, subelements and enum_values are also read by SQL outside of this package.
//
// Words and properties are found through inverted indexes without content: they name the files, and the files
// themselves tell the rest. That keeps the database small, and what is shown is what is on disk.
export const SCHEMA = `
CREATE TABLE meta (key TEXT PRIMARY KEY, value TEXT NOT NULL) WITHOUT ROWID;

CREATE TABLE folders (
  id INTEGER PRIMARY KEY,
  path TEXT NOT NULL UNIQUE, -- below the root, with "/"
  model TEXT NOT NULL
);

CREATE TABLE files (
  id INTEGER PRIMARY KEY,
  folder_id INTEGER NOT NULL,
  name TEXT NOT NULL,
  tier INTEGER NOT NULL, -- the last tier that is done
  size INTEGER, -- when it was read; null before
  modified REAL
);
CREATE INDEX files_by_folder ON files (folder_id);

CREATE TABLE models (
  file_id INTEGER PRIMARY KEY,
  name TEXT NOT NULL COLLATE NOCASE,
  module TEXT COLLATE NOCASE,
  descriptor_path TEXT NOT NULL,
  publisher TEXT,
  layer TEXT,
  display_name TEXT COLLATE NOCASE,
  version TEXT
);

CREATE TABLE model_references (
  file_id INTEGER NOT NULL,
  ordinal INTEGER NOT NULL,
  referenced_module TEXT NOT NULL COLLATE NOCASE,
  PRIMARY KEY (file_id, ordinal)
) WITHOUT ROWID;

CREATE TABLE elements (
  id INTEGER PRIMARY KEY,
  name TEXT NOT NULL COLLATE NOCASE,
  type TEXT NOT NULL COLLATE NOCASE,
  model TEXT NOT NULL COLLATE NOCASE,
  file_path TEXT NOT NULL, -- below the root, with "/"
  name_line INTEGER, -- both counted from 1
  name_column INTEGER,
  base_class TEXT COLLATE NOCASE,
  declaration TEXT
);
CREATE INDEX elements_by_name ON elements (name, type, model);
CREATE INDEX elements_by_model ON elements (model, type, name);
CREATE INDEX elements_by_base_class ON elements (base_class) WHERE base_class IS NOT NULL;

CREATE TABLE methods (
  element_id INTEGER NOT NULL,
  ordinal INTEGER NOT NULL,
  name TEXT NOT NULL COLLATE NOCASE,
  signature TEXT,
  modifiers TEXT NOT NULL,
  line INTEGER, -- of the <Method> tag
  name_line INTEGER,
  name_column INTEGER,
  is_test INTEGER NOT NULL, -- by its attribute
  PRIMARY KEY (element_id, ordinal)
) WITHOUT ROWID;
CREATE INDEX methods_by_name ON methods (name);

CREATE TABLE subelements (
  element_id INTEGER NOT NULL,
  ordinal INTEGER NOT NULL,
  name TEXT NOT NULL COLLATE NOCASE,
  type TEXT NOT NULL COLLATE NOCASE,
  name_line INTEGER,
  name_column INTEGER,
  PRIMARY KEY (element_id, ordinal)
) WITHOUT ROWID;
-- There are so many that an index of their names would cost more than all else; property_words has them.

CREATE TABLE enum_values (
  element_id INTEGER NOT NULL,
  ordinal INTEGER NOT NULL,
  name TEXT NOT NULL COLLATE NOCASE,
  name_line INTEGER,
  name_column INTEGER,
  PRIMARY KEY (element_id, ordinal)
) WITHOUT ROWID;
CREATE INDEX enum_values_by_name ON enum_values (name);

-- Every type that elements and parts have: what the filter type: chooses from. Types that are gone may stay.
CREATE TABLE types (name TEXT NOT NULL, is_part INTEGER NOT NULL, PRIMARY KEY (name, is_part)) WITHOUT ROWID;

CREATE TABLE event_handlers (
  element_id INTEGER NOT NULL,
  ordinal INTEGER NOT NULL,
  method TEXT NOT NULL,
  line INTEGER, -- of the <Method> tag
  attribute TEXT NOT NULL COLLATE NOCASE,
  target TEXT NOT NULL COLLATE NOCASE,
  sub_target TEXT COLLATE NOCASE,
  event TEXT COLLATE NOCASE,
  PRIMARY KEY (element_id, ordinal)
) WITHOUT ROWID;
CREATE INDEX event_handlers_by_target ON event_handlers (target, attribute);

-- The names of all parts as property_words has them and the words of the sources, each once: what is gone through
-- for those that hold a text. Those that are gone may stay.
CREATE TABLE names (
  id INTEGER PRIMARY KEY,
  name TEXT NOT NULL UNIQUE COLLATE NOCASE,
  is_part INTEGER NOT NULL -- 0 for what only stands in sources
);
CREATE VIRTUAL TABLE name_pieces USING fts5 (
  name, content = 'names', content_rowid = 'id', tokenize = 'trigram', detail = none, columnsize = 0
);

CREATE VIRTUAL TABLE source_words USING fts5 (
  source, content = '', contentless_delete = 1, tokenize = "unicode61 remove_diacritics 0 tokenchars '_'"
);
CREATE VIRTUAL TABLE source_vocabulary USING fts5vocab ('source_words', 'row');

-- The properties of all elements and parts, see property-words.ts.
CREATE VIRTUAL TABLE property_words USING fts5 (
  properties, content = '', contentless_delete = 1, detail = none, tokenize = "unicode61 remove_diacritics 0 tokenchars '_='"
);
CREATE VIRTUAL TABLE property_vocabulary USING fts5vocab ('property_words', 'row');
-- From the time a file is parsed until its properties are in property_words.
CREATE TABLE parsed_properties (file_id INTEGER PRIMARY KEY, words TEXT NOT NULL, has_source INTEGER NOT NULL);

-- Every batch of the first indexing leaves a segment behind; merging many at a time rewrites each less often.
INSERT INTO source_words (source_words, rank) VALUES ('automerge', 16), ('crisismerge', 64);
INSERT INTO property_words (property_words, rank) VALUES ('automerge', 16), ('crisismerge', 64);
`
