/*
 * Checks which occurrences of `rate`, in either letter case, can name a method, a field or a type.
 * The rows hold X++ code with marks around the words expected for their kind. The test strips the
 * marks, asks `canName` about the uses in code, marks the accepted ones again and compares the two
 * texts, so a missing and a surplus match both fail.
 */
import { expect, test } from 'vitest'
import { canName, type NameKind } from './name-syntax'
import { wordUsesIn } from './word-uses'

test.each<[NameKind, string]>([
  ['method', 'Rate rate = car.«rate»(rate); new Rate(); a = car.Rate; next «rate» (1);'],
  [
    'method',
    'methodStr(Car, «rate»); methodStr(Rate, a); call(rate); car.«rate» += eventhandler(Log::«rate»);',
  ],
  [
    'field',
    'Rate rate = car.«Rate»; car.rate(); Log::rate(rate); car.Map::«Rate» = rate; fieldNum(Car, «Rate»);',
  ],
  ['field', 'select sum(«Rate») from car order by «Rate» where car.«Rate» == rate; call(rate);'],
  ['field', 'car.rate += eventhandler(Log::rate); car.«Rate» += rate;'],
  ['field', 'update_recordset car setting «Rate» = rate + 1, «Rate» = car.«Rate»;'],
  ['field', 'insert_recordset car («Rate», «Rate») select «Rate» from rate;'],
  ['type', 'class A extends «Rate» { «Rate» rate; «Rate» a() { rate = «Rate»::find(new «Rate»()); } }'],
  ['type', 'car.Rate + car.«Rate»::find() + Log::Rate; select car.Rate from car;'],
  ['type', 'while select rate where rate.Id == b as «Rate» { classStr(«Rate»); return rate; }'],
])('what can name a %s: %s', (kind, marked) => {
  const text = marked.replace(/[«»]/g, '')
  const uses = wordUsesIn({ uri: 'file:///a.xpp', text }, 'rate')
  const found = uses.filter((use) => use.place === 'code' && canName(kind, use.token))
  // Works from the last use to the first, because inserted marks would shift the offsets of the
  // uses after them. The 4 is the length of `rate`.
  const result = found.reduceRight(
    (rest, { offset: at }) => `${rest.slice(0, at)}«${rest.slice(at, at + 4)}»${rest.slice(at + 4)}`,
    text,
  )
  expect(result).toBe(marked)
})
