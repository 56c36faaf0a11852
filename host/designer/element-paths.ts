import { isAbsolute, resolve } from 'node:path'
import type { OpenMeta } from '@tarn-forge/xml-metadata/designer/document'
import { isInside } from '../disk/inside'

/** Returns the absolute path of a file below the metadata root, and throws for any other path. */
export function resolveElementPath(root: string, relPath: string): string {
  if (relPath.trim() === '') throw new Error('relPath is required')
  const escapeError = new Error(`path "${relPath}" escapes the AOT root`)
  if (isAbsolute(relPath) || segmentsOf(relPath).includes('..')) throw escapeError
  if (!root) throw new Error('no AOT root is configured')
  const path = resolve(root, relPath)
  if (!isInside(root, path)) throw escapeError
  return path
}

export function isFormDesignerPath(relPath: string): boolean {
  return isPathOfType(relPath, 'AxForm') || isFormExtensionPath(relPath)
}

export function isFormExtensionPath(relPath: string): boolean {
  return isPathOfType(relPath, 'AxFormExtension')
}

export function metaOf(relPath: string): OpenMeta {
  const segments = segmentsOf(relPath)
  const [model = '', module = ''] = segments
  return { model, module, targetElementName: segments.at(-1)!.replace(/\.xml$/i, '') }
}

/** The type is the name of a folder or, in flat exports, the prefix of the file name. */
function isPathOfType(relPath: string, type: string): boolean {
  const segments = segmentsOf(relPath)
  return segments.includes(type) || new RegExp(`^${type}_.+\\.xml$`, 'i').test(segments.at(-1)!)
}

function segmentsOf(relPath: string): string[] {
  return relPath.split(/[/\\]/)
}
