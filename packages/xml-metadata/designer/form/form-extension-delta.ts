/*
 * Reads the raw XML of a form extension into a flat delta that the merge can apply. Added controls
 * and data sources take the same contract shape as those of a form, while modifications become
 * lists of key and text value under a target name. Nothing is looked up in the base form here, so
 * an unknown target or a value of the wrong kind only shows up during the merge. Content that has
 * no place in the delta leaves a note in `skipped`.
 */
import { ownText } from '../../form-structure'
import { nodesOf } from '../../metadata-record'
import { isNode, type XmlNode, type XmlValue } from '../../object-tree'
import { type FormControlContract, rawControlToContract, readDataSources } from './form-control-tree'

/** What an AxFormExtension adds to its form and changes in it. */
export interface FormExtensionDelta {
  name: string
  /** A control without `parentName` goes to the top level. */
  addedControls: { control: FormControlContract; parentName?: string }[]
  addedDataSources: FormControlContract[]
  designMods: PropertyModification[]
  controlMods: NodeModification[]
  dataSourceMods: NodeModification[]
  /** The data sources that it adds below others. They aren't merged, but controls can be bound to them. */
  referencedDataSources: string[]
  /** Notes on the content that can't be merged. */
  skipped: string[]
}

export interface PropertyModification {
  key: string
  /**
   * Still the text from the XML. The merge converts it by the descriptor of the target's property.
   */
  value: string
}

export interface NodeModification {
  /**
   * Matched without regard to case during the merge.
   */
  targetName: string
  properties: PropertyModification[]
}

/** Returns null unless the document is a form extension. */
export function parseFormExtensionDelta(document: XmlNode, fallbackName: string): FormExtensionDelta | null {
  const extension = document.AxFormExtension
  if (!isNode(extension)) return null
  const addedControls: FormExtensionDelta['addedControls'] = []
  const skipped: string[] = []
  // `Name` serves only for the note. The name that the control gets comes from its `FormControl`
  // element.
  for (const { Name, Parent, FormControl } of nodesOf(extension.Controls, 'AxFormExtensionControl')) {
    if (isNode(FormControl)) {
      addedControls.push({
        control: rawControlToContract(FormControl),
        parentName: ownText(Parent) || undefined,
      })
    } else skipped.push(`extension control "${ownText(Name) || '?'}" carries no FormControl payload`)
  }
  if (isNode(extension.Parts)) skipped.push('Parts additions are not merged')
  if (isNode(extension.DataSourceReferences)) {
    skipped.push('DataSourceReferences are not merged')
  }
  // An empty name counts as missing here, so the fallback replaces it too.
  return {
    name: ownText(extension.Name) || fallbackName,
    addedControls,
    addedDataSources: readDataSources(extension),
    designMods: readPropertyModifications(extension),
    controlMods: readNodeModifications(extension.ControlModifications),
    dataSourceMods: readNodeModifications(extension.DataSourceModifications),
    referencedDataSources: namesIn(extension.DataSourceReferences),
    skipped,
  }
}

/**
 * Walks all levels, since references can be nested under any tag. A node without a name adds "",
 * so a list holding one reference named "Orders" gives "" for the list itself and then "Orders".
 */
function namesIn(value: XmlValue | undefined): string[] {
  return [value ?? []].flat().flatMap((item) => {
    return isNode(item)
      ? [ownText(item.Name) ?? '', ...Object.values(item).flatMap((child) => namesIn(child))]
      : []
  })
}

/**
 * An entry without a key is dropped, but one without a value is kept with "", which the merge then
 * tries to convert.
 */
function readPropertyModifications(owner: XmlNode): PropertyModification[] {
  return nodesOf(owner.PropertyModifications, 'AxPropertyModification')
    .map(({ Name, Value }) => ({ key: ownText(Name) ?? '', value: ownText(Value) ?? '' }))
    .filter(({ key }) => key !== '')
}

/**
 * An entry without a target name or without property changes is left out, so the merge neither
 * searches for its target nor notes it.
 */
function readNodeModifications(list: XmlValue | undefined): NodeModification[] {
  return nodesOf(list, 'AxExtensionModification')
    .map((entry) => ({ targetName: ownText(entry.Name) ?? '', properties: readPropertyModifications(entry) }))
    .filter(({ targetName, properties }) => targetName !== '' && properties.length > 0)
}
