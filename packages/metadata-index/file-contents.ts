import { messageOf } from '@tarn-forge/common/ipc-result'
import { isMissing } from '@tarn-forge/common/is-missing'
import { decodeUtf8, type ReadVersion, readElementBytes } from './element-file'
import { readElement } from './element-xml'
import { readDescriptor } from './models'
import { createPropertyWords, namesInWords } from './property-words'
import type { FileInFolder, Run } from './run'
import { CODE_IN_SECTIONS, type Code, ESCAPED_CODE, NO_CODE } from './writer'

/** Indexes a file through all tiers at once. Returns whether it contains an element or a descriptor. */
export function indexAllTiers(run: Run, file: FileInFolder): boolean {
  const content = readContent(run, file)
  if (!content) return false
  run.writer.clearContents(file.id)
  if (!isDescriptorFolder(file.folder.path)) return writeContent(run, file, content, true)
  const descriptor = readDescriptor(decodeUtf8(content.bytes), file.name)
  if (descriptor) run.writer.addModel(file.id, file.folder, file.name, descriptor)
  run.writer.markRead(file.id, content.version)
  return descriptor !== null
}

export interface Content {
  /** Valid until the next file is read. */
  bytes: Buffer
  version: ReadVersion
}

/** Returns a file's content, or null after recording the failure. An unreadable file keeps its existing rows. */
export function readContent(run: Run, { id, folder, name }: FileInFolder): Content | null {
  try {
    const path = `${run.root}/${folder.path}/${name}`
    const content = readElementBytes(path)
    if (isUtf16(content.bytes)) throw new Error(`${path} is not UTF-8 text`)
    return content
  } catch (error) {
    if (isMissing(error)) run.writer.removeFile(id)
    else {
      run.unreadable.push(messageOf(error))
      run.writer.markRead(id, null)
    }
    return null
  }
}

/** Parses a file and writes its structure. With `allTiers`, also writes its full-text entries. */
export function writeContent(
  run: Run,
  file: FileInFolder,
  { bytes, version }: Content,
  allTiers: boolean,
): boolean {
  const { writer } = run
  const { id, folder, name } = file
  const text = decodeUtf8(bytes)
  const properties = createPropertyWords()
  const element = readElement(text, properties.add)
  if (!element) {
    writer.removeElement(id)
    writer.markRead(id, version)
    if (allTiers) updateSource(run, file, NO_CODE)
    return false
  }
  const elementName = element.name || nameOfFile(name)
  // Tier 1 has taken type and name from the path, and they are nearly always right.
  if (allTiers || element.type !== typeOfFolder(folder.path) || elementName !== nameOfFile(name)) {
    writer.addElement(id, folder, name, element.type, elementName)
  }
  writer.addStructure(id, element)
  for (const method of element.methods) properties.add('Name', method.name)
  const words = properties.text()
  const code = !element.isAllCdata ? ESCAPED_CODE : text.includes('<![CDATA[') ? CODE_IN_SECTIONS : NO_CODE
  writer.addPropertyWords(id, words)
  if (allTiers) {
    for (const name of [elementName, ...namesInWords(words)]) writer.addName(name)
  }
  writer.markRead(id, version, code)
  if (allTiers || code !== NO_CODE) updateSource(run, file, code)
  return true
}

/** Recognises the byte order mark. The platform writes UTF-8 only, and the editor can't open any other text. */
const isUtf16 = ([first, second]: Buffer) =>
  (first === 0xff && second === 0xfe) || (first === 0xfe && second === 0xff)

/** Requests the file's source code to be indexed, or removed if it has none. */
export function updateSource(
  { index, root, priority }: Run,
  { id, folder, name }: { id: number; folder: { path: string }; name: string },
  code: Code,
) {
  const path = code === NO_CODE ? null : `${root}/${folder.path}/${name}`
  index.sources.update({ id, path, isEscaped: code === ESCAPED_CODE }, priority)
}

export function isDescriptorFolder(path: string): boolean {
  return /^[^/]+\/Descriptor$/i.test(path)
}

/** Elements are stored in folders named after their type. */
export function typeOfFolder(path: string): string | undefined {
  return /(?:^|\/)(Ax[A-Z][^/]*)$/.exec(path)?.[1]
}

export function nameOfFile(fileName: string): string {
  return fileName.slice(0, -'.xml'.length)
}
