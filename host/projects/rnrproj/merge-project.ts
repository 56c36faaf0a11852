import { findXmlElements, maskNonElements, replaceContent } from './markup'
import { mergeItems } from './merge-items'
import { parseProperties } from './parse-project'
import { type ProjectData, type ProjectProperties, type PropertyTag, propertyValues } from './project-data'
import { groupLines, propertyLine } from './serialize-project'
import { type Segment, splitProjectDocument } from './split-project-document'

const PROPERTY_GROUP_END = '</PropertyGroup>'
/** Copies from the model's descriptor. They are updated where a file has them, and added to no other file. */
const DESCRIPTOR_TAGS: readonly string[] = ['XppModelPublisher', 'XppModelLayer'] satisfies PropertyTag[]

/**
 * Changes the properties and the element references that differ from `data` in an existing project file, and keeps
 * every other character. Returns null if the text is not mergeable; the file must then be left alone.
 */
export function mergeProject(existingText: string, data: ProjectData): string | null {
  const masked = maskNonElements(existingText)
  const document = splitProjectDocument(existingText, masked)
  if (!document) return null
  const { header, segments, footer } = document
  const newline = /\r?\n/.exec(existingText)?.[0] ?? '\n'
  const before = parseProperties(existingText, masked, document)
  mergeProperties(segments, changedProperties(before, data), newline)
  mergeItems(segments, data.elements, newline)
  return header + segments.map(({ text }) => text).join('') + footer
}

function changedProperties(
  before: ProjectProperties,
  after: ProjectProperties,
): [tag: string, value: string][] {
  const oldValues: Record<string, string> = propertyValues(before)
  return Object.entries(propertyValues(after)).filter(
    // An identity on disk is never replaced by an empty one.
    ([tag, value]) => value !== oldValues[tag] && !(tag === 'ProjectGuid' && value === ''),
  )
}

/** Only the first element of a tag is read, so only that one is changed: the others belong to other configurations. */
function mergeProperties(segments: Segment[], changes: [tag: string, value: string][], newline: string) {
  const groups = segments.filter(({ tag }) => tag === 'propertygroup')
  const missing = changes.filter(([tag, value]) => {
    for (const group of groups) {
      const [element] = findXmlElements(group.text, tag)
      if (!element) continue
      group.text = replaceContent(group.text, element, tag, value)
      return false
    }
    return !DESCRIPTOR_TAGS.includes(tag)
  })
  if (missing.length === 0) return

  const lines = missing.map(propertyLine)
  const target = groups.find(({ text }) => maskNonElements(text).includes('<Xpp')) ?? groups[0]
  if (target?.text.endsWith(PROPERTY_GROUP_END)) {
    const content = target.text.slice(0, -PROPERTY_GROUP_END.length)
    const kept = content.trimEnd()
    const siblingIndent = /\n([ \t]+)<[^\n]*$/.exec(kept)?.[1]
    const added = lines.map((line) => newline + (siblingIndent ?? '    ') + line.trimStart())
    const end = content.slice(kept.length)
    target.text = kept + added.join('') + (end.includes('\n') ? end : `${newline}  `) + PROPERTY_GROUP_END
  } else segments.unshift({ text: newline + groupLines('PropertyGroup', lines).join(newline) })
}
