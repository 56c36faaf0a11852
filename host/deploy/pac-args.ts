/*
 * Builds the argument lists for `pac`: signing in, deploying a package and syncing the database.
 * Nothing is run here, and each argument is its own array element, so values with spaces need no
 * quoting.
 */
import type { UdeProfile } from '@tarn-forge/environment'
import type { DbSyncMode } from './channels'

/**
 * With the device-code method, `clientSecret` is ignored.
 */
export function buildPacAuthArgs({ authProfile, dataverseUrl }: UdeProfile, clientSecret: string): string[] {
  const credentials =
    authProfile.method === 'device-code'
      ? ['--deviceCode']
      : [
          '--tenant',
          authProfile.tenantId,
          '--applicationId',
          authProfile.clientId,
          '--clientSecret',
          clientSecret,
        ]
  return ['auth', 'create', ...credentials, '--environment', dataverseUrl]
}

export interface PacDeployRequest {
  packagePath: string
  dataverseUrl: string
  /** The deployed module, which is the one that a "Module" sync covers. */
  module: string
  /**
   * Without it, the deploy gets no sync arguments at all.
   */
  dbSync?: DbSyncMode
}

/**
 * For module A, a `dbSync` of "Module" ends the list with `--db-sync Module --modules A`. With
 * another mode, `--modules` is left out.
 */
export function buildPacDeployArgs({
  packagePath,
  dataverseUrl,
  module,
  dbSync,
}: PacDeployRequest): string[] {
  const args = ['package', 'deploy', '--package', packagePath, ...targetArgs(dataverseUrl), '--logConsole']
  if (dbSync) args.push('--db-sync', dbSync)
  if (dbSync === 'Module') args.push('--modules', module)
  return args
}

/** A full database sync in the cloud is a deploy without a package. */
export function buildPacSyncArgs(dataverseUrl: string): string[] {
  return ['package', 'deploy', ...targetArgs(dataverseUrl), '--db-sync', 'Full', '--logConsole']
}

function targetArgs(dataverseUrl: string): string[] {
  return ['--environment', dataverseUrl, '--package-type', 'erp']
}
