// Rules for models that both the host and the dialogs apply. Each check returns its message, or undefined if the
// value is valid.

export const DEFAULT_MODEL_LAYER = '14'
export const DEFAULT_MODEL_CUSTOMIZATION = 'DoNotAllow'
export const DEFAULT_MODEL_VERSION = '1.0.0.0'
export const MICROSOFT_PUBLISHER = /microsoft/i

export const IDENTIFIER = /^[A-Za-z][A-Za-z0-9_]*$/
const DIGITS = /^\d+$/
const MAX_NAME_LENGTH = 100
/** They are beside the folders of the package's models. */
const PACKAGE_SUBFOLDERS = ['bin', 'Descriptor', 'Reports', 'Resources', 'XppMetadata']
const FIRST_DEVELOPMENT_ID = 9000
const LAST_DEVELOPMENT_ID = 9999

/** Model, module and package names are case-insensitive. */
export function sameName(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase()
}

export function includesName(names: readonly string[], name: string): boolean {
  return names.some((other) => sameName(other, name))
}

export function findModel<Model extends { name: string }>(models: readonly Model[], name: string) {
  return models.find((model) => sameName(model.name, name))
}

/** Whether a folder among the packages belongs to a tool, such as `.git` and Team Foundation's `$tf`. */
export function isToolFolder(name: string): boolean {
  return name.startsWith('.') || sameName(name, '$tf')
}

/**
 * Whether the developer writes the model: it isn't Microsoft's, and its package didn't come compiled from a vendor.
 * Whatever proposes a model or a package asks this.
 */
export function isOwnModel({ microsoft, isPrebuilt }: { microsoft: boolean; isPrebuilt?: boolean }): boolean {
  return !microsoft && !isPrebuilt
}

/** Returns the developer's own models, those in the open repository first. */
export function ownModels<
  Model extends { microsoft: boolean; isPrebuilt?: boolean; isInWorkspace?: boolean },
>(models: readonly Model[]): Model[] {
  const own = models.filter(isOwnModel)
  return [...own.filter((model) => model.isInWorkspace), ...own.filter((model) => !model.isInWorkspace)]
}

/** The name under which other descriptors reference this model. */
export function moduleOf(model: { name: string; module: string | null }): string {
  return model.module ?? model.name
}

export function checkModelName(name: string): string | undefined {
  if (includesName(PACKAGE_SUBFOLDERS, name))
    return `every package has a folder "${name}" of its own, so a model can't have this name`
  if (name.length > MAX_NAME_LENGTH) return `model name is too long (max ${MAX_NAME_LENGTH} characters)`
  return checkIdentifier('model name', name)
}

export function checkIdentifier(subject: string, name: string): string | undefined {
  return IDENTIFIER.test(name) ? undefined : `${subject} must be an identifier ([A-Za-z][A-Za-z0-9_]*)`
}

function checkFolderIsFree(name: string, folders: readonly string[]): string | undefined {
  if (!includesName(folders, name)) return undefined
  return `a top-level folder named "${name}" already exists under the AOT root`
}

/**
 * Returns why a new model of the package `module` can't have this name. Only a package's main model has the name of a
 * package folder.
 */
export function checkNameAmongPackages(
  name: string,
  module: string,
  models: readonly { packageFolder: string }[],
  folders: readonly string[],
): string | undefined {
  const isMainModel =
    sameName(name, module) && models.some(({ packageFolder }) => sameName(packageFolder, module))
  return isMainModel ? undefined : checkFolderIsFree(name, folders)
}

/**
 * Returns why a new model can't go into the package `module`, which may be new. `folders` are those directly under the
 * root, or as many as are known.
 */
export function checkPackageOfNewModel(
  module: string,
  models: readonly { name: string; module: string | null; packageFolder: string; microsoft: boolean }[],
  folders: readonly string[],
): string | undefined {
  const inPackage = models.filter(({ packageFolder }) => sameName(packageFolder, module))
  if (inPackage.some(({ microsoft }) => microsoft))
    return `package "${module}" has Microsoft models and is read-only — choose another module`
  if (inPackage.length > 0) return undefined
  const namesake = models.find((model) => sameName(moduleOf(model), module))
  if (namesake)
    return `module "${module}" is in the package folder "${namesake.packageFolder}", which has another name — choose another module`
  return checkFolderIsFree(module, folders)
}

export function checkModelLayer(layer: string): string | undefined {
  return DIGITS.test(layer) ? undefined : `layer must be a numeric id, got "${layer}"`
}

export function checkModelVersion(version: string): string | undefined {
  if (/^\d+(\.\d+){0,3}$/.test(version.trim())) return undefined
  return `version must be one to four numeric parts, got "${version}"`
}

/** An empty id is valid: the next free one is assigned. */
export function checkModelId(id: string): string | undefined {
  return id === '' || DIGITS.test(id) ? undefined : `model id must be numeric, got "${id}"`
}

/** Returns the lowest unused id of the development range, or null if all are taken. */
export function nextFreeModelId(models: readonly { id: string | null }[]): string | null {
  const taken = new Set(models.flatMap(({ id }) => (id !== null && DIGITS.test(id) ? Number(id) : [])))
  for (let id = FIRST_DEVELOPMENT_ID; id <= LAST_DEVELOPMENT_ID; id++) {
    if (!taken.has(id)) return String(id)
  }
  return null
}

/** In the platform's layout the module is the package itself, and each of its models has a folder in it. */
export function modelFolder(
  { name, module }: { name: string; module: string | null },
  packageFolder: string,
): string | null {
  return module && sameName(module, packageFolder) ? name : module
}
