/*
 * Builds the metadata file of a new class from loose params. The keys are checked before anything
 * is read, then the declaration and the cleaned method sources go through classFile, which makes
 * the element file. A runnable class without a main method gets an empty one.
 */
import { type GeneratedFile, indentMethod } from '../generators'
import { methodNameOf } from '../signature'
import { elementFile } from './builder'
import { assertKnownArrayEntryParams, assertKnownParams } from './param-checks'
import { oneOf, type Params, recordsOf, requiredText, usableText, usableTexts } from './params'

export const CLASS_FLAVORS = ['plain', 'runnable', 'abstract', 'final'] as const

const BUILDER = 'classBuilder'
const CLASS_PARAM_KEYS = ['name', 'methods', 'flavor', 'attribute']
const CLASS_METHOD_KEYS = ['source']
const MAIN_METHOD = 'public static void main(Args _args)\n{\n}'

export function buildClass(params: Params): GeneratedFile[] {
  assertKnownParams(BUILDER, 'params', params, CLASS_PARAM_KEYS)
  assertKnownArrayEntryParams(BUILDER, 'params.methods', params.methods, CLASS_METHOD_KEYS)
  const name = requiredText(BUILDER, params, 'name')
  const flavor = oneOf(CLASS_FLAVORS, params.flavor)
  const attribute = usableText(params.attribute)
  const methodSources = usableTexts(recordsOf(params.methods).map(({ source }) => source))

  // Only abstract and final become a keyword. With the flavor final and the attribute X, the
  // declaration starts with "[X]" on one line and "final class" on the next.
  const keyword = flavor === 'abstract' || flavor === 'final' ? `${flavor} ` : ''
  const declaration = `\n${attribute ? `[${attribute}]\n` : ''}${keyword}class ${name}\n{\n}\n`
  const needsMain = flavor === 'runnable' && !methodSources.some((source) => methodNameOf(source) === 'main')
  const file = classFile(name, declaration, needsMain ? [...methodSources, MAIN_METHOD] : methodSources)
  // This replaces the list given to classFile, so the result names only the caller's methods and
  // not the added main.
  return [{ ...file, methodSources }]
}

/** The method sources are unindented; each method is named after its header. */
export function classFile(name: string, declaration: string, methodSources: string[]): GeneratedFile {
  const methods = methodSources.map((source) => ({
    name: methodNameOf(source),
    source: indentMethod(source),
  }))
  return elementFile({ type: 'AxClass', name, declaration, methods }, methodSources)
}
