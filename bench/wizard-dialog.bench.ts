/*
 * Measures how soon the wizard dialog is painted after it is opened, moved to the next step or
 * typed into. The work happens in a script that is sent to the workbench as text, with the helpers
 * of pageTimers pasted in front. It waits for the metadata to be read and the wizards to be
 * preloaded, then returns a list of times for each label. Outside the page, those lists are only
 * reduced to figures.
 */
import { type Measure, median } from './figure'
import { metadataFolder } from './metadata-folder'
import { pageTimers } from './page-timers'
import { runInWindow } from './run-in-window'

/**
 * One aim for all figures, from opening a wizard to a single key stroke.
 */
const AIM_MS = 50

// Runs in the page. Each measurement ends when the frame is painted.
const script = `(async () => {
  ${pageTimers('body')}
  const find = (selector) => document.querySelector(selector)
  const open = (wizardId) => {
    const previous = find('#wizard-overlay')
    const prefill = { model: 'Bench', module: 'Bench', targetName: 'Bench' }
    dispatchEvent(new CustomEvent('xpp:new-object', { detail: { kind: 'wizard', wizardId, prefill } }))
    return until(() => find('#wizard-overlay') !== previous)
  }
  const enter = (control, value, type) => {
    control.value = value
    control.dispatchEvent(new Event(type, { bubbles: true }))
  }
  while (!(await tarnForge.aot.summary()).tier4Complete) await pause(500)
  // The wizards are preloaded a few seconds after the start.
  await pause(5000)

  const first = [await timed(() => open('table'))]
  const [opening, step, cards, typing] = [[], [], [], []]
  for (let run = 0; run < 7; run++) {
    opening.push(await timed(() => open('table')))
    step.push(await timed(() => find('.wizard-next').click()))
    await open('form')
    cards.push(await timed(() => find('.wizard-next').click()))
  }

  await open('menu')
  enter(find('#wizard-f-kind'), 'action', 'change')
  const input = find('#wizard-f-object')
  input.focus()
  input.click()
  await until(() => find('.suggestion-list .row'))
  const name = find('.suggestion-list .row-text').textContent
  for (let length = 1; length <= name.length; length++)
    typing.push(await timed(() => enter(input, name.slice(0, length), 'input')))

  return {
    'first wizard painted': first,
    'wizard painted': opening,
    'next step painted': step,
    'pattern cards painted': cards,
    'slowest key stroke with all classes as suggestions': [Math.max(...typing)],
  }
})()`

/** The wizard dialog in the real window. */
export const measure: Measure = async ({ files }) => {
  const aotRoot = await metadataFolder(files)
  const { result } = await runInWindow<Record<string, number[]>>('workbench', script, { aotRoot })
  // The labels in the script's result become the names of the figures, so another key there adds a
  // figure without a change here. Two of the lists hold a single number, which the median leaves
  // as it is: key strokes of 12, 30 and 18 ms arrive as [30] and are reported as 30.
  return Object.entries(result).map(([name, times]) => ({
    name,
    value: median(times),
    unit: 'ms',
    aim: AIM_MS,
  }))
}
