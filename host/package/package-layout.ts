// The names in a deployable package that the builder, the validator and the converter's input share.

export const MANIFEST_FILE = 'HotfixInstallationInfo.xml'
export const SERVICE_MODEL_FILE = 'DefaultServiceModelData.xml'
export const LICENSE_SCRIPT_NAMES = ['AutoImportLicense.ps1', 'TriggerImportLicenseSetupEngine.ps1']
export const VS_GLOBAL_UPDATE_SCRIPT = 'GlobalUpdateScriptForVSDeployablePackage.ps1'
/** The folders with compiled labels and reports, which a package has beside its `bin` once they were built. */
export const OPTIONAL_PAYLOAD_FOLDERS = ['Resources', 'Reports']
/** The prefix of the temporary folder in which a package is put together. */
export const STAGING_PREFIX = 'xpp-pkg-'
export const TRANSIENT_FILE = /\.(delete|tmp)$/i
export const TRANSIENT_BASENAME = /^(Thumbs\.db|desktop\.ini)$/i

export function namesLicenseScript(text: string): boolean {
  return LICENSE_SCRIPT_NAMES.some((name) => text.includes(name))
}

/** The platform's templates spell this folder both "AosService" and "AOSService". */
export function isServiceFolder(name: string): boolean {
  return name.toLowerCase() === 'aosservice'
}
