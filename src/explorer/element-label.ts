import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import { fileBaseName } from '../editor/file-uri'

/** An element's file has its name. A copy of the file holds the same element, so its row shows the name of the file. */
export function elementLabel({ name, file_path }: Pick<IndexElementRow, 'name' | 'file_path'>): string {
  const file = fileBaseName(file_path)
  return file.toLowerCase() === `${name}.xml`.toLowerCase() ? name : file
}
