import { readFileSync } from 'node:fs'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { elementRefKey } from '@tarn-forge/common/project-rules'
import { findRepeatedChild } from '@tarn-forge/xml-metadata/repeated-child'
import { describePosition, XmlError } from '@tarn-forge/xml-metadata/scan-xml'
import type { Repository } from 'es-git'
import { parseProject } from '../../projects/rnrproj'
import { findMarkerLines, hasConflictMarkers } from '../conflict-markers'
import { workTreePath } from './repository'

const XML_FILE = /\.(xml|rnrproj)$/i
const LABEL_FILE = /\.label\.txt$/i
const PROJECT_FILE = /\.rnrproj$/i

export const isMetadataFile = (path: string) => XML_FILE.test(path) || LABEL_FILE.test(path)

/**
 * Returns what is wrong with the resolved file of a conflict, such as one from which only the markers were deleted: git
 * compares lines, so the end tag of an element can belong to what the other side has written. Faults that one of the
 * sides has, too, are ignored.
 */
export function findMergeFault(repo: Repository, path: string): string | undefined {
  const text = readFileSync(workTreePath(repo, path), 'utf8')
  const { sides } = sidesOf(repo, path)
  // If both sides have renamed a file, git stores what it has merged, with its markers, as both sides.
  const written = sides.filter((side) => !hasConflictMarkers(side))
  const marker = findLeftMarker(text, sides, written.length < sides.length)
  if (marker) return marker
  if (LABEL_FILE.test(path)) return findRepeatedLabel(text, sides)
  const fault = XML_FILE.test(path) ? findFault(text) : undefined
  return fault && written.every((side) => findFault(side) === undefined) ? fault : undefined
}

/** Returns the names of the elements that one side has added to a project, and that the resolved file lacks. */
export function findLostElements(repo: Repository, path: string): string[] {
  if (!PROJECT_FILE.test(path)) return []
  const { base, sides } = sidesOf(repo, path)
  if (sides.length < 2) return []
  const keysOf = (text: string) => parseProject(text).elements.map(elementRefKey)
  const known = new Set([...keysOf(base), ...keysOf(readFileSync(workTreePath(repo, path), 'utf8'))])
  const lost = sides
    .flatMap((text) => parseProject(text).elements)
    .filter((element) => !known.has(elementRefKey(element)))
  return [...new Set(lost.map(({ name }) => name))]
}

function findLeftMarker(text: string, sides: string[], isOfRenamed: boolean): string | undefined {
  const own = new Set(sides.flatMap(findMarkerLines).map(({ line }) => line))
  // Git's markers in renamed files have 8 characters. Other long lines of "=" underline a heading.
  const isLeft = (line: string) =>
    (isOfRenamed && /^(.)\1{7}(?!=)/.test(line)) || !(own.has(line) || line.startsWith('========'))
  const left = findMarkerLines(text).find(({ line }) => isLeft(line))
  return (
    left &&
    `the conflict marker "${left.line.split(' ', 1)[0]}" is still there (${describePosition(text, left.offset)})`
  )
}

/** Both sides have added the label, or changed its text. */
function findRepeatedLabel(text: string, sides: string[]): string | undefined {
  const [ours, theirs] = sides.map(labelsOf)
  for (const [id, [, second]] of labelsOf(text))
    if (second !== undefined && ours?.get(id)?.length === 1 && theirs?.get(id)?.length === 1)
      return `it has more than one label ${id} (${describePosition(text, second)})`
  return undefined
}

/** Returns the offsets at which each label begins, by its id. */
function labelsOf(text: string): Map<string, number[]> {
  const labels = new Map<string, number[]>()
  for (const { 1: id, index } of text.matchAll(/^\uFEFF?([^\s;=]+)=/gm)) {
    const offsets = labels.get(id!)
    if (offsets) offsets.push(index)
    else labels.set(id!, [index])
  }
  return labels
}

function findFault(text: string): string | undefined {
  try {
    const repeated = findRepeatedChild(text)
    if (repeated) return `<${repeated.parent}> has more than one <${repeated.child}> (${repeated.place})`
  } catch (error) {
    if (error instanceof XmlError) return `${messageOf(error)} (${error.place})`
    throw error
  }
  return findNestedCode(text)
}

/** Both sides have added a method, and only one of the two has kept its end: the other one is part of its code. */
function findNestedCode(text: string): string | undefined {
  let isInside = false
  for (const { 0: mark, 1: tag, index } of text.matchAll(/(<(?:Source|Declaration)>)?<!\[CDATA\[|\]\]>/g)) {
    if (tag && isInside)
      return `${tag} begins before the code above it has ended (${describePosition(text, index)})`
    isInside = mark !== ']]>'
  }
  return undefined
}

/** The versions that git has tried to merge. A side that has deleted the file has none. */
function sidesOf(repo: Repository, path: string) {
  const index = repo.index()
  const read = (stage: 'Ancestor' | 'Ours' | 'Theirs') => {
    const entry = index.getByPath(path, stage)
    const object = entry && repo.findObject(entry.id)
    return object?.type() === 'Blob' ? Buffer.from(object.peelToBlob().content()).toString() : undefined
  }
  const sides = [read('Ours'), read('Theirs')].filter((text) => text !== undefined)
  return { base: read('Ancestor') ?? '', sides }
}
