import { readFileSync } from 'node:fs'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { elementRefKey } from '@tarn-forge/common/project-rules'
import { findRepeatedChild } from '@tarn-forge/xml-metadata/repeated-child'
import { XmlError } from '@tarn-forge/xml-metadata/scan-xml'
import type { Repository } from 'es-git'
import { parseProject } from '../../projects/rnrproj'
import { workTreePath } from './repository'

const XML_FILE = /\.(xml|rnrproj)$/i
const PROJECT_FILE = /\.rnrproj$/i

/**
 * Returns what is wrong with the XML file of a conflict, such as one from which only the markers were deleted: git
 * compares lines, so the end tag of an element can belong to what the other side has written. Faults that one of the
 * sides has, too, are ignored.
 */
export function findMergeFault(repo: Repository, path: string): string | undefined {
  if (!XML_FILE.test(path)) return undefined
  const fault = findFault(readFileSync(workTreePath(repo, path), 'utf8'))
  return fault && sidesOf(repo, path).sides.every((text) => findFault(text) === undefined) ? fault : undefined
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

function findFault(text: string): string | undefined {
  try {
    const repeated = findRepeatedChild(text)
    return repeated && `<${repeated.parent}> has more than one <${repeated.child}> (${repeated.place})`
  } catch (error) {
    if (error instanceof XmlError) return `${messageOf(error)} (${error.place})`
    throw error
  }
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
