/*
 * Turns the structure of a form into a tree of labelled boxes for a schematic preview.
 * `buildFormPreview` makes the root box, and `createBox` and `previewControl` then call each other
 * down the tree, with `classify` choosing the kind and title of each control.
 */
import { displayNameOf, type FormStructureNode } from '../../form-structure'
import type { FormPreviewNode } from '../form-records'
import { controlTypeWords, widgetOfControl } from './control-types'
import { COMMIT_CONTAINER, DIALOG_CONTENT, type FormPattern } from './form-patterns'
import { matchControl } from './pattern-checks'
import { createFormDesignerRegistry } from './widget-registry'

const registry = createFormDesignerRegistry()

/**
 * A form named F with the SimpleList pattern gets the label "Simple List form (F)"; without a
 * pattern the label is just the name.
 */
export function buildFormPreview(root: FormStructureNode, pattern?: FormPattern): FormPreviewNode {
  const name = displayNameOf(root)
  return createBox(root, 'form', pattern ? `${pattern.displayName} form (${name})` : name)
}

/**
 * A filter is drawn as a leaf, so whatever is inside it gets no box.
 */
function createBox(node: FormStructureNode, kind: FormPreviewNode['kind'], label: string): FormPreviewNode {
  const box: FormPreviewNode = {
    kind,
    label,
    children: kind === 'filter' ? [] : node.children.map(previewControl),
  }
  if (node.name !== undefined) box.nodeName = node.name
  return box
}

function previewControl(node: FormStructureNode): FormPreviewNode {
  const [kind, title] = classify(node)
  return createBox(node, kind, `${title} (${displayNameOf(node)})`)
}

function classify(node: FormStructureNode): [kind: FormPreviewNode['kind'], title: string] {
  // The name that the designer's tree and palette show.
  const type = widgetOfControl(registry, node)?.displayName ?? controlTypeWords(node.typeName)
  switch (node.typeName) {
    case 'AxFormActionPaneControl':
      return ['action-pane', 'Action pane']
    case 'AxFormQuickFilterControl':
      return ['filter', 'Quick filter']
    case 'AxFormGridControl':
    case 'AxFormTreeControl':
    case 'AxFormListViewControl':
      return ['content', type]
    case 'AxFormTabControl':
      return ['navigation', type]
    case 'AxFormButtonGroupControl':
      return matchControl(node, COMMIT_CONTAINER) ? ['footer', 'Commit buttons'] : ['group', 'Button group']
    default:
      // This comes before the DialogContent check, so an empty content group is shown as a plain
      // control.
      if (node.children.length === 0) return ['control', type]
      return [matchControl(node, DIALOG_CONTENT) ? 'content' : 'group', type]
  }
}
