/**
 * All token and node kinds, in one enum so that a token keeps its number as a leaf of the tree. A member name is
 * the node type that the tree reports, except for those in `punctuation`. The order matters: tokens come before
 * nodes, and `isWord` and `isNamed` test ranges.
 */
export enum K {
  end_of_file,
  unknown_text,
  /** An unmatched "}". */
  stray_brace,
  /** A string without its closing quote mark; it ends with its line. */
  open_string,

  brace_open,
  brace_close,
  paren_open,
  paren_close,
  bracket_open,
  bracket_close,
  semicolon,
  comma,
  dot,
  double_colon,
  colon,
  question,
  equals,
  plus_equals,
  minus_equals,
  star_equals,
  slash_equals,
  percent_equals,
  ampersand_equals,
  pipe_equals,
  caret_equals,
  plus_plus,
  minus_minus,
  equal_equal,
  not_equal,
  less,
  less_equal,
  greater,
  greater_equal,
  shift_left,
  shift_right,
  and_and,
  or_or,
  plus,
  minus,
  star,
  slash,
  percent,
  ampersand,
  pipe,
  caret,
  tilde,
  bang,
  // These three occur only as missing nodes.
  quote,
  comment_end,
  macro_end,

  integer_literal,
  real_literal,
  date_literal,
  datetime_literal,
  string_literal,
  macro_name,

  identifier,

  // Keywords in data statements, names everywhere else.
  asc,
  avg,
  by,
  count,
  crosscompany,
  desc,
  exists,
  firstfast,
  firstonly,
  firstonly1,
  firstonly10,
  firstonly100,
  firstonly1000,
  forceliterals,
  forcenestedloop,
  forceplaceholders,
  forceselectorder,
  forupdate,
  from,
  generateonly,
  group,
  hint,
  in,
  index,
  join,
  maxof,
  minof,
  nofetch,
  notexists,
  optimisticlock,
  order,
  outer,
  pessimisticlock,
  repeatableread,
  reverse,
  setting,
  sum,
  tablelock,
  validtimestate,
  where,

  // Contextual keywords: the next token decides whether they are keywords or names.
  at,
  breakpoint,
  byref,
  changecompany,
  changesite,
  client,
  delegate,
  display,
  edit,
  enum,
  flush,
  new,
  next,
  null,
  pause,
  print,
  retry,
  server,
  super,
  this,
  true,
  false,
  unchecked,
  using,
  window,

  // Types.
  anytype,
  boolean,
  container,
  date,
  guid,
  int,
  int64,
  real,
  str,
  timeofday,
  utcdatetime,
  var,
  void,

  // Reserved everywhere but after "." and "::", and as the bare name that an intrinsic function takes.
  abstract,
  as,
  break,
  case,
  catch,
  class,
  const,
  continue,
  default,
  delete_from,
  div,
  do,
  else,
  extends,
  final,
  finally,
  for,
  if,
  implements,
  insert_recordset,
  interface,
  internal,
  is,
  like,
  mod,
  private,
  protected,
  public,
  readonly,
  return,
  select,
  static,
  switch,
  throw,
  try,
  ttsabort,
  ttsbegin,
  ttscommit,
  update_recordset,
  while,

  // Nodes.
  ERROR,
  comment,
  macro_directive,

  skipped_text,
  source_file,
  using_directive,
  class_declaration,
  interface_declaration,
  enum_declaration,
  enum_member,
  class_body,
  method_declaration,
  field_declaration,
  attribute,
  parameter_list,
  parameter,
  type,
  type_identifier,
  type_arguments,
  primitive_type,
  array_size,
  initializer,
  qualified_name,

  block,
  empty_statement,
  expression_statement,
  macro_statement,
  variable_declaration,
  init_declarator,
  local_function,
  if_statement,
  while_statement,
  do_statement,
  for_statement,
  switch_statement,
  case_label,
  default_label,
  try_statement,
  catch_clause,
  finally_clause,
  using_statement,
  changecompany_statement,
  unchecked_statement,
  return_statement,
  throw_statement,
  break_statement,
  continue_statement,
  retry_statement,
  breakpoint_statement,
  pause_statement,
  tts_statement,
  print_statement,
  flush_statement,

  select_statement,
  while_select_statement,
  next_record_statement,
  insert_recordset_statement,
  update_recordset_statement,
  delete_from_statement,
  find_option,
  field_list,
  field_item,
  index_clause,
  order_clause,
  group_clause,
  where_clause,
  join_clause,
  set_item,

  expression,
  assignment,
  conditional_expression,
  binary_expression,
  unary_expression,
  update_expression,
  member_expression,
  field_access,
  static_member_expression,
  index_expression,
  call_expression,
  next_expression,
  new_expression,
  select_expression,
  parenthesized_expression,
  container_literal,
  byref_argument,
  argument_list,
  string_text,
  boolean_literal,
  null_literal,
  macro_use,
  macro_sequence,
}

/** Field names, by which a child can be looked up in its parent. */
export enum Field {
  none,
  name,
  superclass,
  body,
  function,
}

/** The name of a token or node kind. */
export type NodeType = keyof typeof K
export type FieldName = Exclude<keyof typeof Field, 'none'>

const punctuation: Partial<Record<K, string>> = {
  [K.stray_brace]: '}',
  [K.open_string]: 'string_literal',
  [K.brace_open]: '{',
  [K.brace_close]: '}',
  [K.paren_open]: '(',
  [K.paren_close]: ')',
  [K.bracket_open]: '[',
  [K.bracket_close]: ']',
  [K.semicolon]: ';',
  [K.comma]: ',',
  [K.dot]: '.',
  [K.double_colon]: '::',
  [K.colon]: ':',
  [K.question]: '?',
  [K.equals]: '=',
  [K.plus_equals]: '+=',
  [K.minus_equals]: '-=',
  [K.star_equals]: '*=',
  [K.slash_equals]: '/=',
  [K.percent_equals]: '%=',
  [K.ampersand_equals]: '&=',
  [K.pipe_equals]: '|=',
  [K.caret_equals]: '^=',
  [K.plus_plus]: '++',
  [K.minus_minus]: '--',
  [K.equal_equal]: '==',
  [K.not_equal]: '!=',
  [K.less]: '<',
  [K.less_equal]: '<=',
  [K.greater]: '>',
  [K.greater_equal]: '>=',
  [K.shift_left]: '<<',
  [K.shift_right]: '>>',
  [K.and_and]: '&&',
  [K.or_or]: '||',
  [K.plus]: '+',
  [K.minus]: '-',
  [K.star]: '*',
  [K.slash]: '/',
  [K.percent]: '%',
  [K.ampersand]: '&',
  [K.pipe]: '|',
  [K.caret]: '^',
  [K.tilde]: '~',
  [K.bang]: '!',
  [K.quote]: '"',
  [K.comment_end]: '*/',
  [K.macro_end]: '#endmacro',
}

/** The type that the tree reports for each kind. */
export const typeNames: readonly string[] = Object.values(K)
  .filter((kind): kind is K => typeof kind === 'number')
  .map((kind) => punctuation[kind] ?? K[kind]!)

/** Keywords in lower case, at the index of their kind. */
export const keywords: readonly (string | undefined)[] = typeNames.map((name, kind) =>
  kind > K.identifier && kind < K.ERROR ? name : undefined,
)

export function isWord(kind: K): boolean {
  return kind >= K.identifier && kind < K.ERROR
}

/** Whether the kind is a named node, as opposed to punctuation, a keyword, a comment or a macro directive. */
export function isNamed(kind: K): boolean {
  return (
    kind > K.macro_directive ||
    kind === K.ERROR ||
    (kind >= K.integer_literal && kind <= K.identifier) ||
    kind === K.open_string ||
    kind === K.this ||
    kind === K.super
  )
}

/** Properties of token kinds, as bit flags. */
export enum Trait {
  /** A name outside data statements. */
  name = 1,
  /** May begin an expression. */
  operand = 2,
  modifier = 4,
  primitive = 8,
  assignment = 16,
  findOption = 32,
  /** May follow the table variable of a data statement. Excludes joins. */
  clause = 64,
  /** A modifier that no statement can begin with: here a class member begins. */
  memberOnly = 128,
  /** May name a type. */
  typeName = 256,
  /** An access modifier that excludes the others. "internal" can be combined with "protected". */
  access = 512,
}

const traits: Uint16Array = new Uint16Array(K.ERROR)
mark(Trait.name, range(K.identifier, K.void))
mark(Trait.typeName, [
  ...range(K.identifier, K.at),
  ...range(K.anytype, K.void),
  ...[K.client, K.delegate, K.display, K.edit, K.enum, K.server, K.window],
])
mark(Trait.operand, [
  ...range(K.identifier, K.void),
  ...range(K.integer_literal, K.macro_name),
  ...[
    K.open_string,
    K.paren_open,
    K.bracket_open,
    K.bang,
    K.minus,
    K.plus,
    K.tilde,
    K.plus_plus,
    K.minus_minus,
  ],
])
mark(Trait.memberOnly, [
  K.abstract,
  K.delegate,
  K.final,
  K.internal,
  K.private,
  K.protected,
  K.public,
  K.static,
])
mark(Trait.access, [K.private, K.protected, K.public])
mark(Trait.modifier, [
  ...[K.abstract, K.delegate, K.final, K.internal, K.private, K.protected, K.public, K.static],
  ...[K.client, K.const, K.display, K.edit, K.readonly, K.server],
])
mark(Trait.primitive, range(K.anytype, K.void))
mark(Trait.assignment, range(K.equals, K.caret_equals))
const findOptions = [
  ...[K.crosscompany, K.firstfast, K.firstonly, K.firstonly1, K.firstonly10, K.firstonly100, K.firstonly1000],
  ...[K.forceliterals, K.forcenestedloop, K.forceplaceholders, K.forceselectorder, K.forupdate],
  ...[K.generateonly, K.nofetch, K.optimisticlock, K.pessimisticlock, K.repeatableread, K.reverse],
  ...[K.tablelock, K.validtimestate],
]
mark(Trait.findOption, findOptions)
mark(Trait.clause, [K.group, K.index, K.order, K.where, K.macro_name, ...findOptions])

/** How tightly a binary operator binds, from 1; 0 for everything else. "&&" and "||" are equal in X++. */
export const precedence: Uint8Array = new Uint8Array(K.ERROR)
const levels = [
  [K.and_and, K.or_or],
  [K.equal_equal, K.not_equal, K.less, K.less_equal, K.greater, K.greater_equal, K.like, K.in, K.is, K.as],
  [K.plus, K.minus, K.pipe],
  [K.star, K.slash, K.percent, K.div, K.mod, K.shift_left, K.shift_right, K.ampersand, K.caret],
]
levels.forEach((operators, level) => {
  for (const operator of operators) precedence[operator] = level + 1
})

export function hasTrait(kind: K, trait: Trait): boolean {
  return (traits[kind]! & trait) !== 0
}

function mark(trait: Trait, kinds: K[]): void {
  for (const kind of kinds) traits[kind]! |= trait
}

function range(first: K, last: K): K[] {
  return Array.from({ length: last - first + 1 }, (_, index) => first + index)
}
