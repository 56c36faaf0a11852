/*
 * Turns what the page probes observed about the language features into printable verdicts. Each
 * judge takes one record and returns a fixed list of checks, each with a text for success and one
 * for failure that mostly quotes the observed values. Fields may be absent, because a failed probe
 * yields a record with just an error, so defaults and optional chaining turn absence into failed
 * checks instead of exceptions. The judges touch neither window nor disk, which lets them be
 * tested with plain objects.
 */
import type { Observed } from './probe-types'
import type { CdataRecord, DefinitionRecord } from './records/language'
import { check, type Verdict } from './verdict'

/** The fixture's broken statement is on line 13; the parser may only notice it on the next line. */
export const BROKEN_CDATA_LINES = [13, 14]
/**
 * Matched as a part of the path or URI, so the metadata root and the model folders in front of it
 * do not matter.
 */
const TABLE_FILE = 'AxTable/SalesTable.xml'

export function judgeDefinition(record: Observed<DefinitionRecord>): Verdict[] {
  // With these defaults an error record reads as an empty status bar and zero models, and both
  // checks fail.
  const { statusBarText = '', treeModelCount = 0 } = record
  // Limits the quoted text to 90 characters. The check itself searches the whole text.
  const statusExcerpt = statusBarText.slice(0, 90)
  // The fallback keeps this a string: JSON.stringify(undefined) returns undefined, and includes
  // would then throw. A missing hover becomes a pair of quotes, which the failure text shows.
  const hover = JSON.stringify(record.hoverOnTtsBegin ?? '')
  return [
    check(
      statusBarText.includes('AOT:') && statusBarText.includes('LSP:'),
      `status bar populated ("${statusExcerpt}")`,
      `status bar missing segments: "${statusExcerpt}"`,
    ),
    check(
      treeModelCount > 0,
      `explorer summary has ${treeModelCount} models`,
      'explorer summary is empty (B5 regression)',
    ),
    check(
      hover.includes('tts_statement'),
      'hover on ttsBegin returned content',
      `hover on ttsBegin returned ${hover}`,
    ),
    check(
      JSON.stringify(record.directLspResult ?? '').includes(TABLE_FILE),
      `provider chain resolved SalesTable -> ${TABLE_FILE}`,
      'provider chain did not resolve SalesTable',
    ),
    check(
      record.landedModel?.includes(TABLE_FILE) && record.isOnName,
      `xpp.goToDefinition action navigated the editor to ${TABLE_FILE}`,
      'editor did not navigate (xpp.goToDefinition)',
    ),
  ]
}

export function judgeCdata(record: Observed<CdataRecord>): Verdict[] {
  // The null defaults make an absent value print as null in the failure texts. The fields without
  // a default stay undefined and fail their checks, edtMarkers too, since undefined is not 0.
  const {
    languageFeatures = null,
    marker = null,
    markerCount,
    hasAction,
    landed,
    isOnName,
    edtMarkers,
  } = record
  return [
    check(
      languageFeatures === 'full',
      'status store reports lsp.languageFeatures = full (S3)',
      `lsp.languageFeatures = ${JSON.stringify(languageFeatures)} (expected "full" on a host with the native binding)`,
    ),
    check(
      marker && BROKEN_CDATA_LINES.includes(marker.line),
      `broken statement inside AxClass CDATA produced a marker at XML line ${marker?.line} (S4)`,
      `no CDATA diagnostic at XML line ${BROKEN_CDATA_LINES.join('/')} (marker=${JSON.stringify(marker)}, count=${markerCount})`,
    ),
    check(
      hasAction && landed?.includes(TABLE_FILE) && isOnName,
      `F12 on a SalesTable reference inside CDATA navigated to ${TABLE_FILE} (S4)`,
      `definition inside CDATA (hasAction=${hasAction}, landed=${landed})`,
    ),
    check(
      edtMarkers === 0,
      'AxEdt XML still shows zero squiggles (S4 regression)',
      `AxEdt XML has ${edtMarkers} marker(s) — plain Ax*.xml must stay X++-diagnostic-free`,
    ),
  ]
}
