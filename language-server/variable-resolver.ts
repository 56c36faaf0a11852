/*
 * Looks up a name at a code offset and returns at most one declaration. It tries the parsed tree
 * first, then the class fields supplied by the caller, then, on a form, the variables implied by
 * its parts. A local declared with `var` gets its type from the caller's typeOf, and a form part
 * from its table or part type.
 */
import type { XppNode } from '@tarn-forge/xpp-parser'
import { type CodePosition, findDeclaration, locationInDocument } from './code-position'
import { formPartNamed, typeOfFormPart } from './form-part'
import { isClassField, isSameName, type Member } from './members'
import type { NameDeclaration } from './name-resolution'
import { type OwnTypes, tableOfOwnDataSource } from './own-type'

export interface VariableResolver {
  /** Returns the local variable, parameter, field of the class or of its base classes, or part of the form. */
  variableNamed(name: string, offset: number): NameDeclaration[]
  /** The names of the variables that a form declares for its data sources and controls. */
  formVariables: string[]
}

/** Resolves the variables that the code at the position can use. */
export function createVariableResolver(
  code: CodePosition,
  { current, form, parts, xml }: OwnTypes,
  classFields: (name: string) => Iterable<Member>,
  typeOf: (end: XppNode) => string | null,
): VariableResolver {
  const { tree } = code

  function variableNamed(name: string, offset: number): NameDeclaration[] {
    const local = findDeclaration(tree, name, offset)
    // The tree also finds a field that is declared in this same code. Returning the class member
    // keeps it from being presented as a local.
    if (local?.parent?.is('field_declaration')) {
      const field = current?.members.find((own) => isClassField(own) && own.name === local.text)
      if (field) return [field]
    }
    if (local) return [localVariable(local)]
    const [field] = classFields(name)
    if (field) return [field]
    return form ? partNamed(name) : []
  }

  function localVariable(name: XppNode): NameDeclaration {
    const declarator = name.parent!
    // In `int a = 1` the type belongs to the node around the init_declarator, so the lookup goes
    // one parent up.
    const type = (declarator.is('init_declarator') ? declarator.parent! : declarator).child('type')
    return {
      declaration: `${type?.text ?? ''} ${name.text}`.trim(),
      owner: null,
      kind: 'local',
      localOffset: name.startOffset,
      type:
        type?.text.toLowerCase() === 'var'
          ? typeOfInitializer(declarator)
          : (type?.child('type_identifier')?.text ?? null),
      locate: () => locationInDocument(code, code, name),
    }
  }

  function typeOfInitializer(declarator: XppNode): string | null {
    let last: XppNode | null = null
    // For `var a = b.c()` the last token is the closing parenthesis, which typeOf receives as the
    // end of the expression. For a plain `var a` it is the name itself, so the result is null.
    for (const node of declarator.descendants()) if (tree.isToken(node.index)) last = node
    return last && last.startOffset > declarator.child('identifier')!.startOffset ? typeOf(last) : null
  }

  /** A form declares a variable for each data source, its table and each control. */
  function partNamed(name: string): NameDeclaration[] {
    // An exact name wins over a derived one: a control named Demo_ds is found before the data
    // source Demo.
    const part =
      parts.find((other) => isSameName(other.name, name)) ??
      parts.find((other) => isDataSource(other) && isSameName(`${other.name}_ds`, name))
    if (!part) return []
    const found = form!.members.find((own) => own.partType === part.type && own.name === part.name)
    // Data source Demo answers to two names: `Demo` is a record typed by its table, `Demo_ds` is a
    // FormDataSource.
    const isRecord = isDataSource(part) && isSameName(part.name, name)
    const table = isRecord ? tableOfOwnDataSource(xml, part.name) : null
    const type = table ?? (isDataSource(part) ? 'FormDataSource' : part.type.replace(/^Ax/, ''))
    return [
      {
        declaration: `${type} ${name}`,
        owner: found?.owner ?? null,
        kind: 'part',
        partType: part.type,
        type: isRecord
          ? table
          : typeOfFormPart(formPartNamed(isDataSource(part) ? 'DataSource' : 'Control', part.name)),
        locate: () => found?.locate() ?? null,
      },
    ]
  }

  // Parts that are neither data sources nor controls add no name here.
  const formVariables = parts.flatMap((part) => {
    if (isDataSource(part)) return [part.name, `${part.name}_ds`]
    return part.type.endsWith('Control') ? [part.name] : []
  })
  return { variableNamed, formVariables: form ? formVariables : [] }
}

function isDataSource({ type }: { type: string }): boolean {
  return /datasource/i.test(type)
}
