/*
 * Turns loosely typed parameters into the metadata file of a query, or of a view that refers to a
 * query by name. For a query, the parameter keys are checked first, then the root data source is
 * read, and its name is reserved before the joins are built. Joined data sources share that pool
 * of names with the root, and their relations point back to the root by name. Range names come
 * from a separate pool. Missing required values end in a failure that carries the builder's name
 * and the position of the entry.
 */
import { isRecord } from '@tarn-forge/common/type-guards'
import { uniqueName } from '@tarn-forge/xml-metadata/designer/names'
import type { XmlNode } from '@tarn-forge/xml-metadata/object-tree'
import type { GeneratedFile } from '../generators'
import { elementFile, elementModel } from './builder'
import { assertKnownArrayEntryParams, assertKnownObjectParams, assertKnownParams } from './param-checks'
import { entriesOf, fail, listOf, oneOf, type Params, requiredText, usableText, usableTexts } from './params'
import { tableLikeModel } from './table-tree'

export const QUERY_JOIN_MODES = ['InnerJoin', 'OuterJoin', 'ExistsJoin', 'NoExistsJoin'] as const

const BUILDER = 'queryViewBuilder'
const QUERY_PARAM_KEYS = ['name', 'rootTable', 'rootDataSourceName', 'fields', 'ranges', 'dataSources']
const QUERY_RANGE_KEYS = ['field', 'value']
const QUERY_JOIN_KEYS = ['table', 'name', 'joinMode', 'relation']
const QUERY_RELATION_KEYS = ['name', 'field', 'relatedField']
const VIEW_PARAM_KEYS = ['name', 'query', 'label']

export function buildQuery(params: Params): GeneratedFile[] {
  assertQueryParams(params)
  const name = requiredText(BUILDER, params, 'name')
  const table = requiredText(BUILDER, params, 'rootTable')
  // The table's name stands in for a missing data source name. Relations refer to this result, not
  // to the table.
  const rootName = usableText(params.rootDataSourceName) ?? table
  // An empty list means that the root data source takes its fields dynamically. Otherwise exactly
  // the listed fields are written and the dynamic setting is left undefined.
  const fields = usableTexts(params.fields)
  // The root name enters the pool before the joins do, so it stays with the root and the joins
  // must choose around it.
  const takeName = createNamePicker(rootName)
  // The joins draw names in the order given, so of two that want the same name the earlier one has
  // the first claim.
  const joins = entriesOf(params.dataSources).map((join, index) => joinNode(join, index, rootName, takeName))
  // This text is used twice: in the XML as the source of classDeclaration, and in the returned
  // file as its declaration.
  const declaration = `\n    [Query]\n    public class ${name} extends QueryRun\n    {\n    }\n\n`

  const model = elementModel('AxQuery', name, {
    '@_xmlns': '',
    '@_i:type': 'AxQuerySimple',
    SourceCode: { Methods: { Method: { Name: 'classDeclaration', Source: { __cdata: declaration } } } },
    DataSources: {
      AxQuerySimpleRootDataSource: {
        Name: rootName,
        DynamicFields: fields.length === 0 ? 'Yes' : undefined,
        Table: table,
        DataSources: { AxQuerySimpleEmbeddedDataSource: joins },
        DerivedDataSources: '',
        Fields: {
          AxQuerySimpleDataSourceField: fields.map((Field) => ({ Name: Field, DerivedTable: table, Field })),
        },
        Ranges: { AxQuerySimpleDataSourceRange: rangeNodes(entriesOf(params.ranges)) },
        GroupBy: '',
        Having: '',
        OrderBy: '',
      },
    },
  })
  // The declaration comes after the spread, so it replaces whatever elementFile returned under
  // that key.
  return [{ ...elementFile(model), declaration }]
}

export function buildView(params: Params): GeneratedFile[] {
  assertKnownParams(BUILDER, 'params', params, VIEW_PARAM_KEYS)
  // The view stores just the name of its query. Nothing is read from the query, and its existence
  // isn't checked here.
  const model = tableLikeModel('AxView', requiredText(BUILDER, params, 'name'), {
    Label: usableText(params.label),
    Query: requiredText(BUILDER, params, 'query'),
    ViewMetadata: { Name: 'Metadata', SourceCode: { Methods: '' }, DataSources: '' },
  })
  return [elementFile(model)]
}

function assertQueryParams(params: Params) {
  assertKnownParams(BUILDER, 'params', params, QUERY_PARAM_KEYS)
  assertKnownArrayEntryParams(BUILDER, 'params.ranges', params.ranges, QUERY_RANGE_KEYS)
  assertKnownArrayEntryParams(BUILDER, 'params.dataSources', params.dataSources, QUERY_JOIN_KEYS)
  // Relations are nested one level deeper than the entry check above reaches, so each gets a check
  // of its own. Positions in this path count from 0, while the messages of joinNode count from 1:
  // the second join is dataSources[1] here and #2 there.
  for (const [index, join] of listOf(params.dataSources).entries()) {
    if (!isRecord(join)) continue
    assertKnownObjectParams(
      BUILDER,
      `params.dataSources[${index}].relation`,
      join.relation,
      QUERY_RELATION_KEYS,
    )
  }
}

/**
 * Builds one data source directly below the root. Joins are not nested in each other, so every
 * relation links back to the root.
 */
function joinNode(
  join: Params,
  index: number,
  rootName: string,
  takeName: (name: string) => string,
): XmlNode {
  const table = usableText(join.table) ?? fail(BUILDER, `joined data source #${index + 1} has an empty table`)
  const name = takeName(usableText(join.name) ?? table)
  // Without a mode the result is undefined, which the node below treats like InnerJoin: fields are
  // dynamic and no JoinMode is set.
  const joinMode = oneOf(QUERY_JOIN_MODES, join.joinMode)
  return {
    Name: name,
    // The other joins only filter the records.
    DynamicFields: joinMode === 'ExistsJoin' || joinMode === 'NoExistsJoin' ? undefined : 'Yes',
    Table: table,
    DataSources: '',
    DerivedDataSources: '',
    Fields: '',
    Ranges: '',
    JoinMode: joinMode === 'InnerJoin' ? undefined : joinMode,
    // Without any relation, the query would combine every record with every other.
    UseRelations: isRecord(join.relation) ? undefined : 'Yes',
    Relations: isRecord(join.relation)
      ? { AxQuerySimpleDataSourceRelation: relationNode(join.relation, name, rootName) }
      : '',
  }
}

/** `Field` belongs to the root data source, and `RelatedField` to the joined one. */
function relationNode(relation: Params, joinName: string, rootName: string): XmlNode {
  // Half a relation can't be joined on, so both ends must be present. The joined data source's
  // final name, after any renaming, appears in the message.
  const field = usableText(relation.field)
  const relatedField = usableText(relation.relatedField)
  if (!field || !relatedField) {
    fail(BUILDER, `joined data source "${joinName}" relation requires both field and relatedField`)
  }
  // The relation is named after the root's field unless it has a name of its own.
  return {
    Name: usableText(relation.name) ?? field,
    Field: field,
    JoinDataSource: rootName,
    RelatedField: relatedField,
  }
}

/** A field may have several ranges, which are alternatives. Each needs a name of its own. */
function rangeNodes(ranges: Params[]): XmlNode[] {
  // A new picker for each call keeps range names apart from data source names. Two ranges on
  // Status both keep Status as their Field, but the second gets a different Name.
  const takeName = createNamePicker()
  return ranges.map((range, index) => {
    const field = usableText(range.field) ?? fail(BUILDER, `range #${index + 1} has an empty field`)
    const value = usableText(range.value) ?? fail(BUILDER, `range "${field}" has an empty value`)
    return { Name: takeName(field), Field: field, Value: value }
  })
}

/** Returns a function that returns each wanted name, or the next free one if it is taken. */
function createNamePicker(...inUse: string[]) {
  const taken = new Set(inUse.map((name) => name.toLowerCase()))
  // The set lives as long as the returned function, so names stay distinct only among callers that
  // share one picker.
  return (wanted: string) => {
    const name = uniqueName(wanted, (candidate) => taken.has(candidate))
    taken.add(name.toLowerCase())
    return name
  }
}
