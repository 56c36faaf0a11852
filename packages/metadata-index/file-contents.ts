import { messageOf } from '@tarn-forge/common/ipc-result'
import { isMissing } from '@tarn-forge/common/is-missing'
import { type FileStamp, readElementFile, sourceSections, wordsIn } from './element-file'
import { allSources, readElement } from './element-xml'
import { readDescriptor } from './models'
import { createPropertyWords, namesInWords } from './property-words'
import type { FileInFolder, Run } from './run'

/** Brings everything about a file up to date. Answers whether it holds something to index. */
export function readWhole(run: Run, file: FileInFolder): boolean {
  const content = readText(run, file)
  if (!content) return false
  run.writer.clearContents(file.id)
  if (!isDescriptorFolder(file.folder.path)) return writeContent(run, file, content, true)
  const facts = readDescriptor(content.text, file.name)
  if (facts) run.writer.addModel(file.id, file.folder, file.name, facts)
  run.writer.setRead(file.id, 4, content.stamp)
  return facts !== null
}

export interface Content {
  text: string
  stamp: FileStamp
}

/** The text of a file, or null after noting why there is none. What was known of an unreadable file stays. */
export function readText(run: Run, { id, folder, name }: FileInFolder): Content | null {
  try {
    return readElementFile(`${run.root}/${folder.path}/${name}`)
  } catch (error) {
    if (isMissing(error)) run.writer.removeFile(id)
    else {
      run.unreadable.push(messageOf(error))
      run.writer.setRead(id, 4, null)
    }
    return null
  }
}

/** Writes all that a parse gives, and the words of the file too if it is to be whole at once. */
export function writeContent(
  run: Run,
  file: FileInFolder,
  { text, stamp }: Content,
  isWhole: boolean,
): boolean {
  const { writer } = run
  const { id, folder, name } = file
  const properties = createPropertyWords()
  const element = readElement(text, properties.add)
  if (!element) {
    writer.removeElement(id)
    writer.setRead(id, 4, stamp)
    return false
  }
  const elementName = element.name || nameOfFile(name)
  // Tier 1 has taken type and name from the path, and they are nearly always right.
  if (isWhole || element.type !== typeOfFolder(folder.path) || elementName !== nameOfFile(name)) {
    writer.addElement(id, folder, name, element.type, elementName)
  }
  writer.addStructure(id, element)
  for (const method of element.methods) properties.add('Name', method.name)
  const words = properties.text()
  const hasSections = element.isAllInSections && text.includes('<![CDATA[')
  if (isWhole) {
    const source = element.isAllInSections ? sourceSections(text) : allSources(element)
    writer.addSourceWords(id, source)
    writer.addPropertyWords(id, words)
    for (const name of [elementName, ...namesInWords(words)]) writer.addName(name, 1)
    for (const word of new Set(wordsIn(source))) writer.addName(word, 0)
  } else {
    if (!element.isAllInSections) writer.addSourceWords(id, allSources(element))
    writer.keepProperties(id, words, hasSections)
  }
  writer.setRead(id, isWhole ? 4 : 2, stamp)
  return true
}

export function isDescriptorFolder(path: string): boolean {
  return /^[^/]+\/Descriptor$/i.test(path)
}

/** Elements lie in folders named after their type. */
export function typeOfFolder(path: string): string | undefined {
  return /(?:^|\/)(Ax[A-Z][^/]*)$/.exec(path)?.[1]
}

export function nameOfFile(fileName: string): string {
  return fileName.slice(0, -'.xml'.length)
}
