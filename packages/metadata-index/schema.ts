import { SYMBOLS } from './source-tokens'

/** Increment this whenever the stored data changes. An index with another version is rebuilt. */
export const INDEX_SCHEMA_VERSION = 12

// `files` has one row for every XML file below the metadata root; an element has the id of its file. The tables
// elements, methods, subelements and enum_values are also queried outside this package. Source code and properties
// are stored in contentless full-text indexes, which only yield candidate files. A search then reads those files,
// so the database stays small and results always match what is on disk.
//
// Source code has a database file of its own, because indexing it takes as long as everything else and another
// thread does it. Every connection attaches that file as `sources`.
export const SCHEMA = `
CREATE TABLE meta (key TEXT PRIMARY KEY, value TEXT NOT NULL) WITHOUT ROWID;

CREATE TABLE folders (
  id INTEGER PRIMARY KEY,
  path TEXT NOT NULL UNIQUE, -- below the root, with "/"
  model TEXT NOT NULL
);

CREATE TABLE files (
  -- Never reused, since the source code of a removed file may be indexed until a little later.
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  folder_id INTEGER NOT NULL,
  name TEXT NOT NULL,
  is_read INTEGER NOT NULL DEFAULT 0, -- 0 while tier 1 has only listed the file
  size INTEGER, -- at the last read; null if it failed
  modified REAL,
  changed REAL, -- see ReadVersion; not compared by a sweep, because backup tools change it for all files
  code INTEGER NOT NULL DEFAULT 0 -- how the file stores X++: 0 for none, 1 in CDATA sections, 2 escaped
);
CREATE INDEX files_by_folder ON files (folder_id, name);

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
-- See METHODS_BY_NAME.

CREATE TABLE subelements (
  element_id INTEGER NOT NULL,
  ordinal INTEGER NOT NULL,
  name TEXT NOT NULL COLLATE NOCASE,
  type TEXT NOT NULL COLLATE NOCASE,
  name_line INTEGER,
  name_column INTEGER,
  PRIMARY KEY (element_id, ordinal)
) WITHOUT ROWID;
-- An index on subelements.name would be very large. Search by name goes through property_words instead.

CREATE TABLE enum_values (
  element_id INTEGER NOT NULL,
  ordinal INTEGER NOT NULL,
  name TEXT NOT NULL COLLATE NOCASE,
  name_line INTEGER,
  name_column INTEGER,
  PRIMARY KEY (element_id, ordinal)
) WITHOUT ROWID;
CREATE INDEX enum_values_by_name ON enum_values (name);

-- All element and part types, for the "type:" filter. Types that no longer occur are not removed.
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

-- The distinct names of elements and parts (normalized as in property_words), for substring search. Names that no
-- longer occur are not removed.
CREATE TABLE names (id INTEGER PRIMARY KEY, name TEXT NOT NULL UNIQUE COLLATE NOCASE);
CREATE VIRTUAL TABLE name_trigrams USING fts5 (
  name, content = 'names', content_rowid = 'id', tokenize = 'trigram', detail = none, columnsize = 0
);

-- The properties of all elements and parts, see property-words.ts.
CREATE VIRTUAL TABLE property_words USING fts5 (
  properties, content = '', contentless_delete = 1, detail = none, tokenize = "unicode61 remove_diacritics 0 tokenchars '_='"
);
CREATE VIRTUAL TABLE property_vocabulary USING fts5vocab ('property_words', 'row');

-- Each indexing batch writes a segment. Merging many segments at once rewrites each of them less often.
INSERT INTO property_words (property_words, rank) VALUES ('automerge', 16), ('crisismerge', 64), ('deletemerge', 50);
`

export const SOURCE_SCHEMA = `
-- The version of each file whose text is indexed, and its slices. A file's text is missing while this differs from
-- the version in \`files\`.
CREATE TABLE sources.source_files (
  file_id INTEGER PRIMARY KEY,
  size INTEGER NOT NULL,
  modified REAL NOT NULL,
  first_slice INTEGER NOT NULL,
  last_slice INTEGER NOT NULL -- less than first_slice if there are none
);

-- See source-slices.ts.
CREATE TABLE sources.source_slices (
  id INTEGER PRIMARY KEY,
  file_id INTEGER NOT NULL,
  start_byte INTEGER NOT NULL,
  end_byte INTEGER NOT NULL,
  line INTEGER NOT NULL
);

-- The X++ of each slice, already tokenized by source-tokens.ts.
CREATE VIRTUAL TABLE sources.source_words USING fts5 (
  source, content = '', contentless_delete = 1, tokenize = "ascii tokenchars '${SYMBOLS.replaceAll("'", "''").replaceAll('"', '""')}'"
);
CREATE VIRTUAL TABLE sources.source_vocabulary USING fts5vocab ('source_words', 'row');

-- Like \`names\`, the distinct words of the source code.
CREATE TABLE sources.source_names (id INTEGER PRIMARY KEY, name TEXT NOT NULL UNIQUE COLLATE NOCASE);
CREATE VIRTUAL TABLE sources.source_name_trigrams USING fts5 (
  name, content = 'source_names', content_rowid = 'id', tokenize = 'trigram', detail = none, columnsize = 0
);

INSERT INTO source_words (source_words, rank) VALUES ('automerge', 16), ('crisismerge', 64), ('deletemerge', 50);
`

/**
 * Created after the first index of all methods. Their names come in random order, so each batch would rewrite most of
 * this index.
 */
export const METHODS_BY_NAME = 'CREATE INDEX IF NOT EXISTS methods_by_name ON methods (name)'
