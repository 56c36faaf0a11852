// The input, arguments and output of ModelUtil.exe, which converts a deployable package to a unified one.
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { removePath } from '@tarn-forge/common/remove-path'
import { MANIFEST_FILE, OPTIONAL_PAYLOAD_FOLDERS } from '../package/package-layout'
import { readZip } from '../zip/read-zip'
import { type NewZipEntry, writeZip, zipEntryFromFile } from '../zip/write-zip'

export type UnifiedRewriteResult =
  { ok: true; zipPath: string; module: string } | { ok: false; detail: string }
export type UnifiedOutputResult = { ok: true; packagePath: string } | { ok: false; detail: string }

const EXPECTED_UNIFIED_PACKAGE_FILE = 'TemplatePackage.dll'
const UNIFIED_PACKAGE_VERSION = '1.0.0.0'
const PAYLOAD_ENTRY = new RegExp(
  `^AosService/Packages/([^/]+)/(${['bin', ...OPTIONAL_PAYLOAD_FOLDERS].join('|')})/(.+)$`,
  'i',
)

export function buildModelUtilArgs(inputZip: string, outputDir: string): string[] {
  return ['-convertToUnifiedPackage', `-file=${inputZip}`, `-outputpath=${outputDir}`]
}

/** Re-wraps a package of one model in the all-in-one layout that the converter reads. A failed write is thrown. */
export async function rewriteForUnifiedConversion(
  lcsZipPath: string,
  destZipPath: string,
  signal?: AbortSignal,
): Promise<UnifiedRewriteResult> {
  const refuse = (problem: string) => ({
    ok: false as const,
    detail: `deployable package ${basename(lcsZipPath)} ${problem}`,
  })
  let source: Awaited<ReturnType<typeof inspectPackage>>
  try {
    source = await inspectPackage(lcsZipPath)
  } catch (error) {
    return { ok: false, detail: `cannot read deployable package ${lcsZipPath}: ${messageOf(error)}` }
  }
  const { manifest } = source
  const [model, otherModel] = source.models
  if (otherModel)
    return refuse(
      `carries more than one model (${model}, ${otherModel}) — the UDE convert stage expects exactly one.`,
    )
  if (!model) {
    return refuse(
      'has no AosService/Packages/<Model>/bin payload — the UDE converter (ModelUtil -convertToUnifiedPackage) requires the all-in-one input; nothing to re-wrap.',
    )
  }
  if (!manifest)
    return refuse(
      `lacks a root ${MANIFEST_FILE} — ModelUtil reads the platform version from it during conversion.`,
    )

  const innerName = `dynamicsax-${model.toLowerCase()}.${UNIFIED_PACKAGE_VERSION}.zip`
  const innerPath = join(dirname(destZipPath), innerName)
  await writeZip(innerPath, payloadEntries(lcsZipPath), signal)
  try {
    const inner = await zipEntryFromFile(innerPath, `AOSService/Packages/files/${innerName}`)
    const entries = [
      { ...inner, compress: false },
      { name: MANIFEST_FILE, size: manifest.length, chunks: () => [manifest] },
    ]
    await writeZip(destZipPath, entries, signal)
  } finally {
    // A leftover in the run folder only costs space.
    await removePath(innerPath).catch(() => {})
  }
  return { ok: true, zipPath: destZipPath, module: model }
}

/** Looks for the converter's output in `dir` and in the folders directly below it. */
export async function findUnifiedPackageOutput(dir: string): Promise<UnifiedOutputResult> {
  const expected = EXPECTED_UNIFIED_PACKAGE_FILE
  const names = await readdir(dir).catch(() => null)
  if (!names) {
    return {
      ok: false,
      detail: `unified-package output folder is missing or unreadable: ${dir} — expected ModelUtil to write ${expected} there.`,
    }
  }
  const packagePath = ['.', ...names]
    .map((name) => join(dir, name, expected))
    .find((path) => existsSync(path))
  if (packagePath) return { ok: true, packagePath }
  return {
    ok: false,
    detail: `ModelUtil exited 0 but the expected unified-package output was not found. Expected: ${expected} in ${dir} (or one package-named subfolder down). Found: ${names.join(', ') || '<empty folder>'}. This version of ModelUtil may write another layout than <outputpath>/${expected} with PackageAssets/.`,
  }
}

async function inspectPackage(zipPath: string) {
  const models = new Set<string>()
  let manifest: Buffer | undefined
  for await (const entry of readZip(zipPath)) {
    if (entry.kind === 'folder') continue
    if (entry.name === MANIFEST_FILE) manifest = await buffer(entry.chunks())
    const model = PAYLOAD_ENTRY.exec(entry.name)?.[1]
    if (model) models.add(model)
  }
  return { models, manifest }
}

async function* payloadEntries(zipPath: string): AsyncGenerator<NewZipEntry> {
  for await (const { kind, name, size, chunks } of readZip(zipPath)) {
    const [, , folder, path] = PAYLOAD_ENTRY.exec(name) ?? []
    if (path && kind !== 'folder') yield { name: `${folder}/${path}`, size, chunks }
  }
}
