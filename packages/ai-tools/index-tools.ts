/*
 * Lets the model search the metadata index for source text, elements and methods. Each tool
 * queries the index, reduces the rows to what the model needs and passes them through
 * `boundedRows`, which cuts them by count and JSON length and adds advice on how to narrow or
 * continue. Tools with a `limit` request one row more than they show, because only a surplus row
 * reveals that there are further results.
 */
import { truncate } from '@tarn-forge/common/truncate'
import { boundedRows } from './bounded'
import { defineTool } from './dispatch'

const DEFAULT_LIMIT = 50
const MAX_LIMIT = 200
/**
 * Applies to source snippets and declarations, so that one long text can't use up the space of the
 * other rows.
 */
const MAX_SNIPPET_LENGTH = 500

const limitParameter = {
  type: 'integer',
  minimum: 1,
  description: `The most results to return: ${DEFAULT_LIMIT} by default, at most ${MAX_LIMIT}.`,
} as const
const modelParameter = { type: 'string', description: 'Only this model, by its exact name.' } as const
/**
 * A missing limit becomes 50, 120 stays 120, and 1000 becomes 200 without an error.
 */
const boundLimit = (requested = DEFAULT_LIMIT) => Math.min(requested, MAX_LIMIT)

export const searchSource = defineTool({
  name: 'metadata_search_source',
  description:
    'Searches all X++ code for a literal text. Returns the file, method, line and code of each hit.',
  mutating: false,
  parameters: {
    type: 'object',
    properties: {
      query: { type: 'string', description: 'The text to find; not a regular expression.' },
      model: modelParameter,
      limit: limitParameter,
    },
    required: ['query'],
  },
  async run({ index }, args) {
    const limit = boundLimit(args.limit)
    // For a limit of 200 this asks for 201 hits. If 201 arrive, the last is dropped and the result
    // gets a `cut` note.
    const { hits, partial } = await index.searchSources(args.query, {
      limit: limit + 1,
      model: args.model || undefined,
    })
    // Shortened before `boundedRows` measures the rows. Even so, 200 snippets of 500 characters
    // exceed its 60,000, so fewer hits than the limit may be shown.
    const rows = hits.map((hit) => ({ ...hit, snippet: truncate(hit.snippet, MAX_SNIPPET_LENGTH) }))
    // `incomplete` is separate from `cut`: the first means that hits may be missing from the
    // index, the second that found hits were left out.
    return JSON.stringify({
      ...boundedRows(rows, limit, 'Use a longer query or name a model.'),
      ...(partial && { incomplete: 'The code is still being indexed, so hits may be missing.' }),
    })
  },
})

export const findElements = defineTool({
  name: 'metadata_find_elements',
  description:
    'Finds the elements (classes, tables, enums, forms and so on) with exactly this name, in any letter case. Pass a file_path of the result to metadata_read. For a part of a name, use metadata_list_elements.',
  mutating: false,
  parameters: {
    type: 'object',
    properties: { name: { type: 'string', description: 'For example CustTable.' } },
    required: ['name'],
  },
  async run({ index }, args) {
    // No limit is passed to this query, so all matches arrive and a 51st is enough to trigger the
    // note. A row without a declaration omits the field.
    const rows = (await index.findElements(args.name)).map(
      ({ name, type, model, file_path, declaration }) => ({
        name,
        type,
        model,
        file_path,
        ...(declaration && { declaration: truncate(declaration, MAX_SNIPPET_LENGTH) }),
      }),
    )
    return JSON.stringify(
      boundedRows(rows, DEFAULT_LIMIT, 'Filter by type or model with metadata_list_elements.'),
    )
  },
})

export const findMethods = defineTool({
  name: 'metadata_find_methods',
  description:
    'Finds the methods with exactly this name in all elements. Returns their signatures and files.',
  mutating: false,
  parameters: {
    type: 'object',
    properties: {
      name: { type: 'string', description: 'For example validateWrite.' },
      limit: limitParameter,
    },
    required: ['name'],
  },
  async run({ index }, args) {
    const limit = boundLimit(args.limit)
    // Fields are picked by name, so other columns of the index don't reach the model or count
    // towards the length.
    const rows = (await index.findMethods(args.name, limit + 1)).map(
      ({ name, signature, element_name, element_type, model, file_path }) => ({
        name,
        signature,
        element_name,
        element_type,
        model,
        file_path,
      }),
    )
    return JSON.stringify(boundedRows(rows, limit, 'If you know the element, read it with metadata_read.'))
  },
})

export const listElements = defineTool({
  name: 'metadata_list_elements',
  description: 'Lists elements with their files, filtered by model, type or a part of the name.',
  mutating: false,
  parameters: {
    type: 'object',
    properties: {
      model: modelParameter,
      type: { type: 'string', description: 'For example AxClass, AxTable, AxEnum, AxEdt or AxForm.' },
      search: { type: 'string', description: 'A part of the name.' },
      limit: limitParameter,
      offset: { type: 'integer', minimum: 0, description: 'The number of results to skip.' },
    },
  },
  async run({ index }, { model, type, search, offset, ...args }) {
    const limit = boundLimit(args.limit)
    // An empty `model` or `type` means no filter. To continue, the model adds the number of rows
    // shown to its offset: after 50 rows from offset 100, the next is 150. The limit is no safe
    // step, as the length can cut rows earlier.
    const filter = { model: model || undefined, type: type || undefined, search, offset, limit: limit + 1 }
    return JSON.stringify(
      boundedRows(await index.listElements(filter), limit, 'Pass an offset for the next ones.'),
    )
  },
})
