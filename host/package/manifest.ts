/*
 * Writes the manifest of a package as XML text and reads single fields back from such text.
 * Rendering takes explicit values from the request first, then those of the model descriptors,
 * then fixed defaults. Text from callers is escaped on its way into the template.
 */
import { randomUUID } from 'node:crypto'
import type { ModelDescriptor } from '@tarn-forge/xml-metadata/model-descriptor'
import type { PackageRequest } from './channels'

export interface Platform {
  version: string
  release: string
}

/**
 * Returns the text of HotfixInstallationInfo.xml, with a new identity and the current time. `descriptors` has the one of
 * each package of the request, or null; they supply the versions and the publisher that the request doesn't give.
 */
export function renderManifest(
  request: PackageRequest,
  descriptors: (Pick<ModelDescriptor, 'publisher' | 'version'> | null)[],
  platform: Platform,
): string {
  // The defaults apply only to undefined, so an empty description or publisher is kept. The
  // platform overrides of the request aren't read here: only `platform` counts.
  const {
    models,
    description = `${models.join(', ')} model package - built with Tarnforge`,
    publisher = descriptors[0]?.publisher ?? 'Fenwold',
    modelVersion,
  } = request
  const version = escapeXml(platform.version)
  const release = escapeXml(platform.release)
  // Escapes each text itself, so callers must pass raw values; `version` from above would be
  // escaped twice.
  const strings = (texts: string[]) => texts.map((text) => `<string>${escapeXml(text)}</string>`).join('')
  const components = [
    ['Service Model', 'AOSService', platform.version],
    ...models.map((model, index) => [
      'Metadata Module',
      model,
      modelVersion ?? fourParts(descriptors[index]?.version ?? '1'),
    ]),
  ].map((component) => `<ArrayOfString>${strings(component)}</ArrayOfString>`)

  // The XML declaration must be the very first text, so nothing may precede it. The time loses its
  // fraction: "05.678Z" becomes "05Z".
  return `<?xml version="1.0" encoding="utf-8"?>
<HotfixInstallationInfo xmlns:xsd="http://www.w3.org/2001/XMLSchema" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance">
  <Name>${randomUUID()}</Name>
  <Description>${escapeXml(description)}</Description>
  <InstallationDateTime>${new Date().toISOString().replace(/\.\d+Z$/, 'Z')}</InstallationDateTime>
  <InstallationInfoFilePath></InstallationInfoFilePath>
  <Version>${version}</Version>
  <Publisher>${escapeXml(publisher)}</Publisher>
  <GeneratedFromAXMetadata>false</GeneratedFromAXMetadata>
  <Type>ApplicationPackage</Type>
  <IncludedDeployablePackages />
  <ServiceModelList>
    <ComponentModel>
      <Name>AOSService</Name>
      <Version>${version}</Version>
      <Release>${release}</Release>
      <ServiceModelGroup>Platform</ServiceModelGroup>
    </ComponentModel>
  </ServiceModelList>
  <OtherComponentList />
  <MetadataModuleRelease>${release}</MetadataModuleRelease>
  <MetadataModuleList>${strings(models)}</MetadataModuleList>
  <MetadataModelList>${strings(models)}</MetadataModelList>
  <PlatformReleaseDisplayName>${release}</PlatformReleaseDisplayName>
  <PlatformVersion>${version}</PlatformVersion>
  <IsCompatibleWithSealedRelease xsi:nil="true" />
  <IsCompatibleWithApp81PlusRelease xsi:nil="true" />
  <AllComponentList>${components.join('')}</AllComponentList>
</HotfixInstallationInfo>
`
}

/** Returns the text of the first element of this name that has no attributes or children; else "". */
export function manifestField(manifest: string, name: string): string {
  // The name becomes part of the pattern unescaped, and entities in the result stay encoded.
  return new RegExp(`<${name}>([^<]*)</${name}>`).exec(manifest)?.[1] ?? ''
}

function fourParts(version: string): string {
  return [...version.split('.'), '0', '0', '0'].slice(0, 4).join('.')
}

/**
 * The ampersand must go first, or "<" would end up as "&amp;lt;".
 */
function escapeXml(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
}
