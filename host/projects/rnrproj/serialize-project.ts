/*
 * Builds the text of a new project file from project data as a list of lines: the XML declaration,
 * the root with its header comment and a disabled import, one property group and one item group.
 * The helpers return lines with fixed indentation and leave the joining to the caller. Values from
 * the project data are escaped just before they enter the markup.
 */
import type { ProjectElementRef } from '@tarn-forge/common/project-rules'
import { escapeAttribute, escapeText } from '@tarn-forge/xml-metadata/write-xml'
import { type ProjectData, propertyValues } from './project-data'

const FILE_HEADER_COMMENT = `  <!-- Tarnforge F&O project (.rnrproj). Element references key on AOT identity
       (AxType + name); project folders are a LOGICAL view — element XML never
       leaves the model store. The Import below mirrors the Visual Studio Dynamics
       targets import for interop; Tarnforge builds route through xppc.exe, so it
       stays disabled. XppModelPublisher/XppModelLayer are READ-ONLY (resolved from
       the model descriptor at write time). -->`

const DYNAMICS_TARGETS = String.raw`$(MSBuildExtensionsPath32)\Microsoft\Dynamics\AX\Microsoft.Dynamics.Framework.Design.Editing.Modeling.targets`

/** Returns the text of a new project file. An existing file is changed with `mergeProject` instead. */
export function serializeProject(data: ProjectData): string {
  // The empty last entry makes the text end with a newline. A project without elements still gets
  // an empty ItemGroup.
  return [
    '<?xml version="1.0" encoding="utf-8"?>',
    '<Project ToolsVersion="15.0" DefaultTargets="Build" xmlns="http://schemas.microsoft.com/developer/msbuild/2003">',
    FILE_HEADER_COMMENT,
    `  <Import Project="${DYNAMICS_TARGETS}" Condition="false" />`,
    ...groupLines('PropertyGroup', Object.entries(propertyValues(data)).map(propertyLine)),
    ...groupLines('ItemGroup', data.elements.flatMap(elementLines)),
    '</Project>',
    '',
  ].join('\n')
}

export function groupLines(tag: 'PropertyGroup' | 'ItemGroup', lines: string[]): string[] {
  return [`  <${tag}>`, ...lines, `  </${tag}>`]
}

export function propertyLine([tag, value]: [tag: string, value: string]): string {
  return `    <${tag}>${escapeText(value)}</${tag}>`
}

/**
 * The name goes into an attribute and the rest into element text, hence the two escape functions.
 * An empty folder gives no Folder line, so such an element takes three lines instead of four.
 */
export function elementLines({ name, axType, folder }: ProjectElementRef): string[] {
  return [
    `      <XppElement Include="${escapeAttribute(name)}">`,
    `        <AxType>${escapeText(axType)}</AxType>`,
    ...(folder ? [`        <Folder>${escapeText(folder)}</Folder>`] : []),
    '      </XppElement>',
  ]
}
