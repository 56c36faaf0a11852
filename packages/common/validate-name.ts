const MAX_LENGTH = 255
const ILLEGAL = /[<>:"/\\|?*\u0000-\u001f]/
const DEVICE = /^(con|prn|aux|nul|com[1-9]|lpt[1-9]) *(\.|$)/i

/** Returns why the text is not a portable file or folder name, or undefined if it is one. */
export function validateName(name: string): string | undefined {
  if (name === '') return 'name is empty'
  if (name.length > MAX_LENGTH) return `name is too long (max ${MAX_LENGTH} characters)`
  if (name === '.' || name === '..') return `"${name}" is not a valid name`
  if (/[/\\]/.test(name)) return 'name must be a single path segment (no / or \\)'
  if (hasIllegalNameCharacter(name)) return 'name contains illegal characters (<>:"|?*)'
  if (isReservedDeviceName(name)) return `"${name}" is a reserved Windows device name`
  if (/[. ]$/.test(name)) return 'names must not end with a dot or space (Windows strips them)'
  return undefined
}

/** Windows ignores what follows the first dot: "aux.txt" is the device "aux". */
export function isReservedDeviceName(name: string): boolean {
  return DEVICE.test(name)
}

export function hasIllegalNameCharacter(name: string): boolean {
  return ILLEGAL.test(name)
}
