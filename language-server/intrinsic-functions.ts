import type { XppNode } from '@tarn-forge/xpp-parser'
import type { Member } from './members'
import { XPP_TYPES } from './members'

/** What the arguments of an intrinsic function, such as fieldNum(CustTable, AccountNum), refer to. */
interface IntrinsicCategory {
  /** Whether the first argument can be an element of the type. */
  isElement(type: string): boolean
  /** The element type that has the members. Null for the types of X++, whose members can be inherited. */
  ownerType: string | null
  /** Whether the last argument can be the member. */
  accepts(member: Member): boolean
}

export interface IntrinsicArgument {
  category: IntrinsicCategory
  /** The arguments before this one. */
  arguments: string[]
}

const ELEMENT_FUNCTIONS = new Set(
  (
    'attribute class configurationkey duty enum extendedtype form licensecode measurement menu menuitemaction ' +
    'menuitemdisplay menuitemoutput privilege query report resource role table tablecollection tile ' +
    'view workflowapproval workflowcategory workflowtask workflowtype'
  ).split(' '),
)

/** Where the element type has another name than the function. */
const ELEMENT_TYPES: Partial<Record<string, string>> = {
  attribute: 'class',
  extendedtype: 'edt',
  measurement: 'aggregatemeasurement',
  workflowtype: 'workflowtemplate',
}

/** The element type that declares the members, and the kind or XML element of a member. */
const MEMBER_FUNCTIONS: Record<string, [ownerType: string | null, member: string]> = {
  dataentitydatasource: ['AxDataEntityView', 'datasource'],
  delegate: [null, 'method'],
  enumliteral: [null, 'enumMember'],
  field: [null, 'field'],
  formcontrol: ['AxForm', 'control'],
  formdatafield: [null, 'field'],
  formdatasource: ['AxForm', 'datasource'],
  formmethod: ['AxForm', 'method'],
  index: [null, 'index'],
  method: [null, 'method'],
  querydatasource: ['AxQuery', 'datasource'],
  querymethod: ['AxQuery', 'method'],
  ssrsreport: ['AxReport', 'design'],
  staticdelegate: [null, 'method'],
  staticmethod: [null, 'method'],
  tablefieldgroup: [null, 'group'],
  tablemethod: [null, 'method'],
  tablestaticmethod: [null, 'method'],
}

/** Returns which argument of an intrinsic function follows the token; null elsewhere. */
export function intrinsicArgumentAfter(token: XppNode | null): IntrinsicArgument | null {
  const names: string[] = []
  let at = token
  for (; at?.text === ','; at = at.previousToken) {
    at = at.previousToken
    if (!at || !/^\w+$/.test(at.text)) return null
    names.unshift(at.text)
  }
  const name = at?.text === '(' ? at.previousToken : null
  const stem = name && /^(\w+?)(?:str|num|pname|cnt)$/i.exec(name.text)?.[1]?.toLowerCase()
  if (!stem || name.previousToken?.text === '.' || name.previousToken?.text === '::') return null
  // The second of the three arguments of formDataFieldStr is a data source.
  const category = categoryOf(stem === 'formdatafield' && names.length === 1 ? 'formdatasource' : stem)
  return category && { category, arguments: names }
}

function categoryOf(stem: string): IntrinsicCategory | null {
  if (ELEMENT_FUNCTIONS.has(stem)) {
    const elementType = ELEMENT_TYPES[stem] ?? stem
    const isTable = stem === 'table'
    return {
      isElement: (type) =>
        isTable
          ? /^Ax(Table|View|Map|DataEntityView)$/.test(type)
          : type.toLowerCase().replace(/^ax(security)?/, '') === elementType,
      ownerType: null,
      accepts: () => false,
    }
  }
  const rule = Object.hasOwn(MEMBER_FUNCTIONS, stem) ? MEMBER_FUNCTIONS[stem] : undefined
  if (!rule) return null
  const [ownerType, wanted] = rule
  return {
    isElement: (type) =>
      ownerType
        ? type === ownerType
        : stem === 'formdatafield'
          ? type === 'AxForm'
          : XPP_TYPES.includes(type),
    ownerType,
    accepts: ({ kind, isStatic, declaration, partType = '' }) =>
      kind === 'method'
        ? wanted === 'method' &&
          isStatic === stem.includes('static') &&
          (!stem.endsWith('delegate') || /^[^(]*\bdelegate\b/i.test(declaration ?? ''))
        : kind === wanted || partType.toLowerCase().includes(wanted),
  }
}
