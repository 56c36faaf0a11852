import { expect, test } from 'vitest'
import { canName, isMethodDeclaration, type NameKind, tableInQueries } from './name-syntax'
import { wordOffsets } from './words'

test.each<[NameKind, string]>([
  ['method', 'Rate rate = car.«rate»(rate); new Rate(); a = car.Rate; next «rate» (1);'],
  ['method', 'methodStr(Car, «rate»); tableStr(Rate); call(rate); car.«rate» += eventhandler(Log::«rate»);'],
  [
    'field',
    'Rate rate = car.«Rate»; car.rate(); Log::rate(rate); car.Map::«Rate» = rate; fieldNum(Car, «Rate»);',
  ],
  ['field', 'select sum(«Rate») from car order by «Rate» where car.«Rate» == rate; call(rate);'],
  ['field', 'update_recordset car setting «Rate» = rate + 1, «Rate» = car.«Rate»;'],
  ['type', 'class A extends «Rate» { «Rate» rate; «Rate» a() { rate = «Rate»::find(new «Rate»()); } }'],
  ['type', 'car.Rate + car.«Rate»::find() + Log::Rate; select car.Rate from car;'],
  ['type', 'while select rate where rate.Id == b as «Rate» { classStr(«Rate»); return rate; }'],
])('what can name a %s: %s', (kind, marked) => {
  const text = marked.replace(/[«»]/g, '')
  const found = [...wordOffsets(text, 'rate')].filter((offset) => canName(kind, text, offset, 4))
  const result = found.reduceRight(
    (rest, at) => `${rest.slice(0, at)}«${rest.slice(at, at + 4)}»${rest.slice(at + 4)}`,
    text,
  )
  expect(result).toBe(marked)
})

test.each([
  ['public static Car find(', true],
  ['void find(', true],
  ['{ return find(', false],
  ['Car car = next find(', false],
  ['this.find(', false],
  ['// to see\n    find(', false],
])('%s declares a method: %s', (text, expected) => {
  expect(isMethodDeclaration(text, text.indexOf('find'))).toBe(expected)
})

test.each([
  ['exists join car where car.Id == 1;', true],
  ['Car car; select car;', false],
  ['void run(Car car) { select firstonly car where car.Id == 1; }', false],
  ['return car;', false],
])('%s names the table in its query: %s', (text, expected) => {
  const names = tableInQueries(text, 'Car')
  expect([...wordOffsets(text, 'car')].some(names)).toBe(expected)
})
