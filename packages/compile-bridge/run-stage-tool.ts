import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join, parse } from 'node:path'
import { isMissing } from '@tarn-forge/common/is-missing'
import { logSwitches, readDiagnosticLogs, readLog, type ToolFindings } from './read-logs'
import { createOutputFolder, type Invocation, type PackagePaths, runTool } from './run-tool'
import type { StageTool, StageToolOptions, StageToolResult } from './types'

const PLANS = { xppbp: planBestPractices, reportsc: planReports, labelc: planLabels }
const LABEL_OUTPUT_LOG = 'labelc.log'
const LABEL_ERROR_LOG = 'labelc.err'

/** Runs the best-practice checks, the report compiler or the label compiler for one package. */
export async function runStageTool(tool: StageTool, options: StageToolOptions): Promise<StageToolResult> {
  return { tool, ...(await runTool(options.exePath, options, PLANS[tool])) }
}

/** xppbp checks one model at a time, so it runs once for each model of the package. */
async function planBestPractices({ folders, moduleName, sourceFolder }: PackagePaths): Promise<Invocation[]> {
  const models = await listModels(sourceFolder)
  return (models.length > 0 ? models : [moduleName]).map((model) => ({
    args: (logFolder) => [
      `-metadata=${folders.sources}`,
      `-compilerMetadata=${folders.compiled}`,
      ...folders.references.map((folder) => `-referenceFolder=${folder}`),
      `-module=${moduleName}`,
      `-model=${model}`,
      '-all',
      ...logSwitches(logFolder),
    ],
    readFindings: readBestPracticeFindings,
  }))
}

async function listModels(sourceFolder: string): Promise<string[]> {
  try {
    const files = (await readdir(join(sourceFolder, 'Descriptor'))).sort().map((name) => parse(name))
    return files.filter(({ ext }) => ext.toLowerCase() === '.xml').map(({ name }) => name)
  } catch (error) {
    if (isMissing(error)) return []
    throw error
  }
}

/** When xppbp rejects its arguments it reports no findings either, which must not pass for a clean result. */
async function readBestPracticeFindings(logFolder: string, output: string): Promise<ToolFindings> {
  const findings = await readDiagnosticLogs(logFolder, output)
  const hasChecked =
    findings.diagnostics.length > 0 ||
    /elements? processed/i.test(output) ||
    (findings.diagnosticsSource !== 'stdout' && !/^[^\S\r\n]*usage\b/im.test(output))
  return hasChecked ? findings : { problem: 'exited without checking any element', ...findings }
}

async function planReports(paths: PackagePaths): Promise<Invocation[]> {
  const { folders, moduleName } = paths
  const output = await createOutputFolder(paths, 'Reports')
  const args = (logFolder: string) => [
    `-metadata=${folders.sources}`,
    `-modelmodule=${moduleName}`,
    `-LabelsPath=${folders.compiled}`,
    `-output=${output}`,
    ...logSwitches(logFolder),
  ]
  return [{ args, readFindings: readDiagnosticLogs }]
}

async function planLabels(paths: PackagePaths): Promise<Invocation[]> {
  const { folders, moduleName } = paths
  const output = await createOutputFolder(paths, 'Resources')
  const args = (logFolder: string) => [
    `-metadata=${folders.sources}`,
    `-modelmodule=${moduleName}`,
    `-output=${output}`,
    `-outlog=${join(logFolder, LABEL_OUTPUT_LOG)}`,
    `-errlog=${join(logFolder, LABEL_ERROR_LOG)}`,
    ...folderSwitch('CompilerPath', 'WINDIR', 'Microsoft.NET/Framework64/v4.0.30319'),
    ...folderSwitch('SdkToolsPath', 'ProgramFiles(x86)', 'Microsoft SDKs/Windows/v10.0A/bin/NETFX 4.8 Tools'),
  ]
  return [{ args, readFindings: readLabelFindings }]
}

/** Points labelc at a folder of .NET tools if it exists. Without the switch, labelc searches PATH. */
function folderSwitch(name: string, baseVariable: string, relativePath: string): string[] {
  const base = process.env[baseVariable]
  const folder = base && join(base, relativePath)
  return folder && existsSync(folder) ? [`-${name}=${folder}`] : []
}

/** labelc can fail and still exit 0; only its error log or its closing line, on the console or in the output log, shows that. */
async function readLabelFindings(logFolder: string, output: string): Promise<ToolFindings> {
  const errorLines = (await readLog(join(logFolder, LABEL_ERROR_LOG))).split('\n').map((line) => line.trim())
  const diagnostics = errorLines
    .filter(Boolean)
    .map((message) => ({ severity: 'error' as const, message, code: /XPPLC\d+/.exec(message)?.[0] }))
  if (diagnostics.length > 0) return { diagnostics, diagnosticsSource: 'text-log' }
  const progress = `${output}\n${await readLog(join(logFolder, LABEL_OUTPUT_LOG))}`
  const failure = /Completed label compilation in .{0,1000} with exit code (-?[1-9]\d*)/.exec(progress)
  return {
    diagnostics,
    diagnosticsSource: 'stdout',
    problem: failure?.[1] && `reported exit code ${failure[1]}`,
  }
}
