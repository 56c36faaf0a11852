/*
 * Turns a render request into the form fields that are posted to Reporting Services. Company,
 * culture and partition are trimmed and given defaults once, then used both as plain fields and in
 * the report context, so the two agree unless a report parameter replaces a field. Both contexts
 * are JSON texts that are encoded before they enter the form.
 */
import { XMLNS_I } from '@tarn-forge/xml-metadata/object-tree'
import type { ReportRenderRequest, ReportUserContextInput } from './channels'

const EMPTY_GUID = '00000000-0000-0000-0000-000000000000'
const FEATURE_CONTRACT_XML =
  '<ReportingClusterFeatureContract' +
  ' xmlns="http://schemas.datacontract.org/2004/07/Microsoft.Dynamics.AX.Framework.Reporting.Shared"' +
  ` xmlns:i="${XMLNS_I}">` +
  '<EncryptionPurpose>ReportingPurposeV2</EncryptionPurpose></ReportingClusterFeatureContract>'

/** Returns the form fields of a render request. A report parameter replaces a field of the same name in place. */
export function buildRenderForm(request: ReportRenderRequest): URLSearchParams {
  const company = request.company?.trim() ?? 'USMF'
  const culture = request.culture?.trim() ?? 'en-US'
  const partition = request.partition?.trim() ?? 'initial'
  const form = new URLSearchParams({
    'rs:Format': request.format?.trim() ?? 'PDF',
    'rs:Command': 'Render',
    AX_PartitionKey: partition,
    AX_RenderingCulture: culture,
    AX_CompanyName: company,
    AX_ReportContext: encodeContextBlob(buildAxReportContextJson(company, culture, partition)),
    AX_UserContext: encodeContextBlob(buildAxUserContextJson(request.user ?? {})),
  })
  // This has to run after the defaults are in the form, so that a parameter "rs:Format" wins over
  // `request.format`. It doesn't reach into the contexts, which are already encoded: a parameter
  // "AX_CompanyName" leaves their company as it was. The number 5 is sent as "5".
  for (const [name, value] of Object.entries(request.parameters ?? {})) form.set(name, String(value))
  return form
}

function buildAxReportContextJson(company: string, culture: string, partition: string): string {
  return JSON.stringify({
    HostUrl: 'http://localhost/',
    CompanyName: company,
    Partition: partition,
    PrintMediumType: 'Screen',
    UserLanguage: culture,
    EnableFileDrillThrough: 'False',
    EnableDrillThrough: 'False',
    EncryptionKey: null,
    FeatureContract: FEATURE_CONTRACT_XML,
    EnableAccessiblePdf: 'False',
  })
}

function buildAxUserContextJson(user: ReportUserContextInput): string {
  return JSON.stringify({
    Name: user.userName ?? process.env.USERNAME ?? 'Admin',
    Email: user.email ?? 'admin@localhost',
    IdentityProvider: 'http://schemas.microsoft.com/identity/claims/identityprovider',
    AosAddress: user.aosAddress ?? 'localhost',
    AudienceUri: user.audienceUri ?? 'spn:3224b3cd-932d-40f8-992e-aae0f5f15068',
    CallbackToken: null,
    UseReportingCluster: 'False',
    CallerActivityId: user.callerActivityId ?? EMPTY_GUID,
    MetadataVersion: user.metadataVersion ?? new Date(0).toISOString(),
    AosId: '',
    ObjectId: EMPTY_GUID,
  })
}

/** This is the encoding that the F&O data extension of Reporting Services expects. */
function encodeContextBlob(json: string): string {
  // Each UTF-16 code unit gives two bytes, low byte first, so a text that starts with `{"` becomes
  // 7B 00 22 00 and its Base64 starts with "ewAi".
  return Buffer.from(json, 'utf16le').toString('base64')
}
