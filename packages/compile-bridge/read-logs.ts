import { createReadStream } from 'node:fs'
import { join } from 'node:path'
import { isMissing } from '@tarn-forge/common/is-missing'
import { parseTextLog } from './text-log'
import type { ToolResult } from './types'
import { parseXmlLog } from './xml-log'

export interface ToolFindings extends Pick<ToolResult, 'diagnostics' | 'diagnosticsSource'> {
  /** Why the run can't count as clean, whatever its exit code. It is reported as an error. */
  problem?: string
}

const XML_LOG = 'diagnostics.xml'
const TEXT_LOG = 'diagnostics.log'

/** The switches that make xppc, xppbp and reportsc write the logs that `readDiagnosticLogs` reads. */
export function logSwitches(logFolder: string): string[] {
  return [`-log=${join(logFolder, TEXT_LOG)}`, `-xmlLog=${join(logFolder, XML_LOG)}`]
}

/** Takes the diagnostics from the best source available: the XML log, the text log, or the console output. */
export async function readDiagnosticLogs(logFolder: string, output: string): Promise<ToolFindings> {
  const xml = await parseXmlLog(readChunks(join(logFolder, XML_LOG)))
  const fromXml: ToolFindings = { diagnostics: xml.diagnostics, diagnosticsSource: 'xml-log' }
  if (xml.state === 'complete') return fromXml

  const textLog = await readLog(join(logFolder, TEXT_LOG))
  const fromText: ToolFindings = textLog
    ? { diagnostics: await parseTextLog(textLog), diagnosticsSource: 'text-log' }
    : { diagnostics: await parseTextLog(output), diagnosticsSource: 'stdout' }
  if (xml.state === 'empty') return fromText

  const fullest = fromText.diagnostics.length > fromXml.diagnostics.length ? fromText : fromXml
  return { ...fullest, problem: 'left a damaged log, so diagnostics may be missing' }
}

/** Returns the empty string for a log that the tool didn't write. */
export async function readLog(path: string): Promise<string> {
  let text = ''
  for await (const chunk of readChunks(path)) text += chunk
  return text
}

async function* readChunks(path: string): AsyncGenerator<string> {
  try {
    yield* createReadStream(path, { encoding: 'utf8', highWaterMark: 256 * 1024 })
  } catch (error) {
    if (!isMissing(error)) throw error
  }
}
