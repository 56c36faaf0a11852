/*
 * Builds a security privilege from its parameters and, on request, a duty that contains it. Each
 * entry point is turned into a reference to a menu item with the access levels it grants. The duty
 * refers to the privilege by name, so both files are generated from the same name in one call.
 */
import { isRecord } from '@tarn-forge/common/type-guards'
import type { XmlNode } from '@tarn-forge/xml-metadata/object-tree'
import type { GeneratedFile } from '../generators'
import { elementFile, elementModel } from './builder'
import { assertKnownArrayEntryParams, assertKnownObjectParams, assertKnownParams } from './param-checks'
import { entriesOf, fail, oneOf, type Params, requiredText, usableText } from './params'

/** Access levels in ascending order: each includes the ones before it. */
export const SECURITY_GRANTS = ['Read', 'Update', 'Create', 'Correct', 'Delete', 'Invoke'] as const
/**
 * The order matters only for the first entry, which applies when an entry point has no type.
 */
export const SECURITY_OBJECT_TYPES = ['MenuItemDisplay', 'MenuItemAction', 'MenuItemOutput'] as const

const BUILDER = 'securityBuilder'
const SECURITY_PARAM_KEYS = ['name', 'label', 'description', 'entryPoints', 'duty']
const SECURITY_ENTRY_POINT_KEYS = ['objectName', 'objectType', 'grant']
const SECURITY_DUTY_KEYS = ['name', 'label']

/** Returns the privilege, and a duty that holds it if one is requested. */
export function buildSecurityPrivilege(params: Params): GeneratedFile[] {
  assertKnownParams(BUILDER, 'params', params, SECURITY_PARAM_KEYS)
  assertKnownArrayEntryParams(BUILDER, 'params.entryPoints', params.entryPoints, SECURITY_ENTRY_POINT_KEYS)
  assertKnownObjectParams(BUILDER, 'params.duty', params.duty, SECURITY_DUTY_KEYS)
  const name = requiredText(BUILDER, params, 'name')
  const privilege = elementModel('AxSecurityPrivilege', name, {
    Description: usableText(params.description),
    Label: usableText(params.label),
    DataEntityPermissions: '',
    DirectAccessPermissions: '',
    EntryPoints: { AxSecurityEntryPointReference: entriesOf(params.entryPoints).map(entryPointNode) },
    FormControlOverrides: '',
  })
  // The privilege comes first. Without a duty object, it is the only file.
  return [elementFile(privilege), ...(isRecord(params.duty) ? [dutyFile(params.duty, name)] : [])]
}

function entryPointNode(entry: Params, index: number): XmlNode {
  const object =
    usableText(entry.objectName) ?? fail(BUILDER, `entry point #${index + 1} has an empty objectName`)
  const objectType = choose('objectType', SECURITY_OBJECT_TYPES)
  // Takes the granted level and all those before it: Create is at index 2, so slice(0, 3) gives
  // Read, Update and Create. choose returns only listed levels, so the index is never -1, which
  // would grant nothing.
  const levels = SECURITY_GRANTS.slice(0, SECURITY_GRANTS.indexOf(choose('grant', SECURITY_GRANTS)) + 1)
  // The grants are written in alphabetical order, not by level: Create, Read, Update for the
  // example above.
  return {
    Name: object,
    Grant: Object.fromEntries(levels.toSorted().map((level) => [level, 'Allow'])),
    ObjectName: object,
    ObjectType: objectType,
    Forms: '',
  }

  /** The first choice is the default. */
  function choose<T extends string>(key: string, choices: readonly T[]): T {
    // A missing value falls back to the first choice, so the default grant is Read, the lowest
    // level. A value that is present but not listed is refused, not replaced.
    const value = usableText(entry[key]) ?? choices[0]
    const expected = `expected one of: ${choices.join(', ')}`
    return (
      oneOf(choices, value) ??
      fail(BUILDER, `entry point "${object}" has an invalid ${key} "${value}" — ${expected}`)
    )
  }
}

function dutyFile(duty: Params, privilege: string): GeneratedFile {
  // The name has no default, unlike the label, which may be missing.
  const name = usableText(duty.name) ?? fail(BUILDER, 'duty.name is required when params.duty is present')
  // Holds exactly one privilege, the one built in the same call.
  const children = {
    Label: usableText(duty.label),
    Privileges: { AxSecurityPrivilegeReference: { Name: privilege } },
  }
  return elementFile(elementModel('AxSecurityDuty', name, children))
}
