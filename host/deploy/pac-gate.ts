import { findPac } from './find-pac'
import { runQuiet } from './tool-runner'

export type PacProbe =
  { ok: true } | { ok: false; reason: 'pac-not-found' | 'flavor-unverified'; detail: string }

const DOWNLOAD_LINK = 'https://aka.ms/PowerAppsCLI'

export const PAC_NOT_FOUND = {
  ok: false,
  reason: 'pac-not-found',
  detail: `Power Platform CLI (pac) not found on PATH — install the .NET Full Framework build (${DOWNLOAD_LINK}) and sign in.`,
} as const

/** Checks that `pac` is installed, and is the build that can deploy Finance and Operations packages. */
export async function detectPac(signal?: AbortSignal): Promise<PacProbe> {
  const pac = findPac()
  if (!pac) return PAC_NOT_FOUND
  // pac doesn't know --version: it prints its banner, which has the version, and exits with an error.
  const version = await runQuiet(pac, ['--version'], signal)
  if (version.code !== 0 && !version.out.includes('Version:')) return PAC_NOT_FOUND

  const help = await runQuiet(pac, ['package', 'deploy', '--help'], signal)
  if (help.out.includes('--package-type')) return { ok: true }
  return {
    ok: false,
    reason: 'flavor-unverified',
    detail: `could not confirm the .NET Full Framework pac flavor — \`pac package deploy --help\` did not advertise --package-type (exit ${help.code}). The ERP deploy flags are only available in the Full Framework pac (MSI from ${DOWNLOAD_LINK}), NOT the dotnet-tool build — install/repair the Full Framework pac.`,
  }
}
