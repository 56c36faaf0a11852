import type { ProjectElementRef } from '@tarn-forge/common/project-rules'
import { escapeText } from '@tarn-forge/xml-metadata/write-xml'
import { commentsIn, findElements, maskNonElements, TAG_REST, unescapeXml } from './markup'
import { type ProjectData, propertyValues } from './project-data'
import { elementLines, groupLines, propertyLine } from './serialize-project'
import { itemsOf, type Segment, splitProjectDocument } from './split-project-document'

const PROPERTY_GROUP_END = '</PropertyGroup>'
const START_TAG = new RegExp(`^<${TAG_REST}`)

/**
 * Splices the managed properties and the element references into an existing project file and keeps every other
 * character. Returns null if the text is not mergeable; the file must then be left alone.
 */
export function mergeProject(existingText: string, data: ProjectData): string | null {
  const document = splitProjectDocument(existingText)
  if (!document) return null
  const { header, segments, footer } = document
  const newline = /\r?\n/.exec(existingText)?.[0] ?? '\n'
  mergeProperties(segments, data, newline)
  mergeItems(segments, data.elements, newline)
  return header + segments.map(({ text }) => text).join('') + footer
}

function mergeProperties(segments: Segment[], data: ProjectData, newline: string) {
  const properties = Object.entries(propertyValues(data))
  const missing = new Map(properties)
  const groups = segments.filter(({ tag }) => tag === 'propertygroup')
  const managedGroups = new Set<Segment>()
  for (const group of groups) {
    for (const [tag, value] of properties) {
      const [element] = findElements(group.text, tag)
      if (!element) continue
      // An identity on disk is never replaced by an empty one.
      const keepsGuid = tag === 'ProjectGuid' && value === ''
      const content = keepsGuid ? element.content : updatedContent(element.content, value)
      group.text = `${group.text.slice(0, element.start)}<${tag}>${content}</${tag}>${group.text.slice(element.end)}`
      missing.delete(tag)
      managedGroups.add(group)
    }
  }
  if (missing.size === 0) return

  const lines = [...missing].map(propertyLine)
  const target = [...managedGroups].find(({ text }) => maskNonElements(text).includes('<Xpp')) ?? groups[0]
  if (target?.text.endsWith(PROPERTY_GROUP_END)) {
    const existing = target.text.slice(0, -PROPERTY_GROUP_END.length)
    target.text = `${existing}${terminated(lines, newline)}  ${PROPERTY_GROUP_END}`
  } else segments.unshift({ text: terminated(groupLines('PropertyGroup', lines), newline) })
}

/** An unchanged value keeps its spelling, and a changed one keeps the comments inside its element. */
function updatedContent(content: string, value: string): string {
  return unescapeXml(content) === value ? content : escapeText(value) + commentsIn(content).join('')
}

/** All references go to the top of the first group that had any. */
function mergeItems(segments: Segment[], elements: ProjectElementRef[], newline: string) {
  const lines = elements.flatMap(elementLines)
  const groups = segments.filter((segment) => itemsOf(segment).length > 0)
  for (const group of groups) group.text = stripXppElements(group, newline)
  const [first] = groups
  if (first) {
    const startTag = START_TAG.exec(first.text)![0]
    const rest = first.text.slice(startTag.length).replace(/^\r?\n/, '')
    first.text = terminated([startTag, ...lines], newline) + rest
  } else if (lines.length > 0) {
    segments.push({ text: newline + terminated(groupLines('ItemGroup', lines), newline) })
  }
}

/** Removes each reference together with its line. Comments inside a reference take its place. */
function stripXppElements(group: Segment, newline: string): string {
  const { text } = group
  const restOfLine = /[ \t]*(?:\r?\n)?/y
  let kept = ''
  let at = 0
  for (const { start, end, content } of itemsOf(group)) {
    const comments = commentsIn(content).map((comment) => `      ${comment}`)
    kept += text.slice(at, start).replace(/(?<![ \t])[ \t]+$/, '') + terminated(comments, newline)
    restOfLine.lastIndex = end
    restOfLine.test(text)
    at = restOfLine.lastIndex
  }
  return kept + text.slice(at)
}

function terminated(lines: string[], newline: string): string {
  return lines.map((line) => line + newline).join('')
}
