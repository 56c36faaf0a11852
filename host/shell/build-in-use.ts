import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { APPLICATION_NAME, appFolder } from '../app-folder'
import { dataFolderPaths } from './data-folder'
import { notifyHolder } from './single-instance'

const recordIn = (dataFolder: string) => join(dataFolder, 'running-from.txt')

/** Records that the application that uses the data folder runs from this build. */
export function recordBuildInUse(dataFolder: string): void {
  try {
    writeFileSync(recordIn(dataFolder), appFolder)
  } catch (error) {
    reportUnexpected(error) // the application also starts with a full disk
  }
}

/**
 * Returns whether the application runs from this build with the data folder that the next start would use. If so, its
 * window comes to the front. Its pages load further files of the build later, so these must not be replaced.
 */
export async function isBuildInUse({ dataFolder } = dataFolderPaths(APPLICATION_NAME)): Promise<boolean> {
  return runsFromHere(dataFolder) && (await notifyHolder(dataFolder)) !== null
}

function runsFromHere(dataFolder: string): boolean {
  try {
    return readFileSync(recordIn(dataFolder), 'utf8') === appFolder
  } catch {
    return false // no start has recorded one
  }
}
