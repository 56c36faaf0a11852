import type { ActiveProjectDetail, ProjectPropertiesPatch } from '../../host/projects/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { askAboutChanges, type UnsavedWork } from '../files/saving'
import { createCheckboxField, selectInput, setOptions, textInput } from '../widgets/fields'
import { reportProjectResult } from './project-requests'
import { projectButton, projectSection } from './project-section'

const PROJECT_STARTUP_TYPE_OPTIONS = [{ value: '', label: '(none)' }, 'Form', 'Class', 'Output menu item']

type Settings = Required<ProjectPropertiesPatch>

/** The "Properties" section. Updates of the same project leave the user's unsaved edits alone. */
export function createProjectProperties() {
  const [model, publisher, layer] = [readOnlyValue(), readOnlyValue(), readOnlyValue()]
  const startupType = selectInput(PROJECT_STARTUP_TYPE_OPTIONS)
  const startupObject = textInput({ placeholder: '(none)' })
  const company = textInput({ placeholder: 'e.g. usmf' })
  const partition = textInput({ placeholder: 'e.g. initial' })
  const syncDb = createCheckboxField('Synchronize database on build', {
    title: 'Synchronize database on build',
  })
  const saveButton = projectButton('Save Properties', {
    title: 'Validate and write the project properties',
    onclick: save,
  })
  const element = projectSection(
    'projects-props',
    'Properties',
    propertyRow('Model', model),
    propertyRow('Model Publisher', publisher),
    propertyRow('Layer', layer),
    propertyRow('Startup Object type', startupType),
    propertyRow('Startup Object', startupObject),
    propertyRow('Company', company),
    propertyRow('Partition', partition),
    syncDb.element,
    saveButton,
  )
  for (const input of [startupObject, company, partition]) {
    input.addEventListener('keydown', ({ key, isComposing }) => {
      if (key === 'Enter' && !isComposing) saveButton.click()
    })
  }
  let version = 0
  for (const type of ['input', 'change']) element.addEventListener(type, () => version++)
  let shown: ActiveProjectDetail | null = null
  /** The context in which `shown` was read. */
  let context = bridge.currentContext()
  let shownId = ''
  /** The values last loaded or saved. A control that differs from them has an unsaved edit. */
  let baseline: Settings = readControls()
  /** By project: edits that were unsaved when another window or another workspace folder changed the active project. */
  const leftEdits = new Map<string, { typed: Settings; baseline: Settings }>()

  return {
    element,
    show,
    /** For `Saving.addUnsavedWork`. */
    unsavedWork(uri: string): UnsavedWork[] {
      return shown && hasEdits() ? [{ name: `properties of ${shown.name}`, uri, version, save }] : []
    },
    /** Call it before another project is shown. Returns false if the user wants to go on with this one. */
    async mayLeave(): Promise<boolean> {
      if (!shown || !hasEdits()) return true
      const answer = await askAboutChanges(`the properties of project "${shown.name}"`)
      if (answer === 'save') return save()
      // If the other project can't be opened, this one is shown without them.
      if (answer === 'discard') baseline = readControls()
      return answer === 'discard'
    },
    open() {
      element.open = true
      element.scrollIntoView({ block: 'nearest' })
      startupType.focus()
    },
  }

  function show(project: ActiveProjectDetail | null, projectId: string, projectContext = context) {
    context = projectContext
    let typed = readControls()
    if (projectId !== shownId) {
      if (hasEdits()) leftEdits.set(shownId, { typed, baseline })
      const left = leftEdits.get(projectId) ?? { typed, baseline: typed }
      leftEdits.delete(projectId)
      typed = left.typed
      baseline = left.baseline
    }
    shown = project
    shownId = projectId
    element.hidden = !project
    if (!project) return

    const merged = <Key extends keyof typeof typed>(key: Key) =>
      typed[key] === baseline[key] ? project[key] : typed[key]
    model.textContent = project.model || '(not set)'
    publisher.textContent = (project.publisher ?? '(unresolved)') || '—'
    layer.textContent = (project.layer ?? '(unresolved)') || '—'
    setOptions(startupType, PROJECT_STARTUP_TYPE_OPTIONS, merged('startupObjectType'))
    startupObject.value = merged('startupObject')
    company.value = merged('company')
    partition.value = merged('partition')
    syncDb.control.checked = merged('syncDbOnBuild')
    baseline = project
  }

  function readControls() {
    return {
      startupObjectType: startupType.value,
      startupObject: startupObject.value,
      company: company.value,
      partition: partition.value,
      syncDbOnBuild: syncDb.control.checked,
    }
  }

  function hasEdits(): boolean {
    return shown !== null && Object.keys(changedSince(baseline, readControls())).length > 0
  }

  /** Returns whether the properties were written. */
  async function save(): Promise<boolean> {
    const [project, projectId, values] = [shown, shownId, readControls()]
    if (!project) return false
    const isSaved = await reportProjectResult(
      context.projects.setProperties(project.relPath, changedSince(baseline, values)),
      'project properties saved',
    )
    if (!isSaved || projectId !== shownId) return isSaved
    baseline = values
    // The host normalizes the values, and the new state may have arrived before this response.
    if (shown !== project) show(shown, shownId)
    return true
  }
}

/** Only these are written, so that a value which another program has changed in the file survives. */
function changedSince(baseline: Settings, values: Settings): ProjectPropertiesPatch {
  const { startupObjectType, startupObject, company, partition, syncDbOnBuild } = values
  const setsStartup =
    startupObjectType !== baseline.startupObjectType || startupObject !== baseline.startupObject
  return {
    ...(setsStartup && { startupObjectType, startupObject }),
    ...(company !== baseline.company && { company }),
    ...(partition !== baseline.partition && { partition }),
    ...(syncDbOnBuild !== baseline.syncDbOnBuild && { syncDbOnBuild }),
  }
}

const readOnlyValue = () => h('span', { className: 'projects-prop-value' })

function propertyRow(caption: string, value: HTMLElement) {
  return h('label', { className: 'projects-prop' }, h('span', { className: 'text-dim' }, caption), value)
}
