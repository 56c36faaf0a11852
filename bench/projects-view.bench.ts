/*
 * Times how the projects view redraws after a change notice, with all host answers prepared in
 * advance. Three states are built here and sent into the page as JSON; the page then swaps the
 * answer, pushes the notice and waits until the number of drawn elements fits. Each measured step
 * ends in the full state and differs only in the state that it starts from.
 */
import { projectElement, projectsState } from '../src/testing/projects-state'
import { openTestPage, startTestPages } from '../src/testing/test-pages'
import { type Measure, median } from './figure'
import { pageTimers } from './page-timers'

const REFERENCES = 500
const TYPES = ['AxClass', 'AxTable', 'AxForm', 'AxEnum', 'AxEdt']

const elements = Array.from({ length: REFERENCES }, (_, index) =>
  projectElement(TYPES[index % TYPES.length]!, `FleetElement${index}`, { folder: `Folder${index % 12}` }),
)

/**
 * The answers are filled in before the view is created, so that they are there for whatever it
 * requests first. `until` looks up the view's element when it is called, by which time the view is
 * in the document.
 */
const script = `
  const states = ${JSON.stringify({
    full: projectsState(elements),
    oneLess: projectsState(elements.slice(1)),
    empty: projectsState([]),
  })}
  Object.assign(answers, {
    'projects.state': states.empty,
    'projects.uiState': { ok: true, state: {} },
    'projects.listArtifacts': { ok: true, artifacts: [] },
    'git.status': { isRepo: false },
  })
  const view = createProjectsView({}).element
  view.style.cssText = 'width: 280px; height: 750px'
  document.body.replaceChildren(view)
  ${pageTimers('#projects-view')}
  const changeTo = (name) => timed(() => {
    answers['projects.state'] = states[name]
    push('projects.onChanged', { kind: 'element-add' })
    return until(() => view.querySelectorAll('.projects-element').length === states[name].projects[0].elementCount)
  })
`

/** The Projects view in a real page, from "projects:changed" to the painted frame, without the host's time. */
export const measure: Measure = async () => {
  const { browser, address, close } = await startTestPages()
  const page = await openTestPage(browser, address, ['projects/projects-view'])
  await page.addScriptTag({ content: script })
  const timeFrom = async (state: string) => {
    const times: number[] = []
    // The first change only sets the starting state and its time is dropped. Without it the full
    // list would already be shown, and the wait would end at once.
    for (let turn = 0; turn < 7; turn++)
      times.push(Number(await page.evaluate(`changeTo('${state}').then(() => changeTo('full'))`)))
    return median(times)
  }

  const drawn = await timeFrom('empty')
  // Goes from 499 elements to 500: FleetElement0 is the one that disappears and comes back.
  const updated = await timeFrom('oneLess')
  await close()
  return [
    { name: 'draw a project of 500 references', value: drawn, unit: 'ms', aim: 100 },
    { name: 'show one more reference among 500', value: updated, unit: 'ms', aim: 100 },
  ]
}
