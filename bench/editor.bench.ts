/*
 * Compares the workbench with a window that holds only the code editor, once for opening large
 * classes and once for typing. The classes are written to a temporary folder for the workbench,
 * while the bare editor gets its text inside the page script. `openEach` and `typeInto` build both
 * variants of a script around the one statement that shows the text, so the waiting and timing are
 * the same on both sides. The four runs follow one another and never overlap.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { buildBareEditor } from './bare-editor-window'
import { type Measure, median } from './figure'
import { largeClass } from './large-class'
import { runInWindow } from './run-in-window'
import { inTempFolder } from './temp-folder'

/**
 * `openEach` drops the first time as a warm-up, so 12 files give 11 times for the median.
 */
const FILES = 12
const FOLDER = 'Fleet/Fleet/AxClass'

/** Gives about 10,400 lines. */
const TYPED_LENGTH = 290_000

/**
 * Measures the time from opening a large class to painted code, and from a key to the painted character, in the
 * workbench and in the bare editor.
 */
export const measure: Measure = () =>
  inTempFolder(async (aotRoot) => {
    mkdirSync(join(aotRoot, FOLDER), { recursive: true })
    // Each class carries the name of its file, because the page script takes a text as painted
    // when that name appears among the visible lines.
    for (let file = 0; file < FILES; file++) {
      writeFileSync(join(aotRoot, FOLDER, `Large${file}.xml`), largeClass(`Large${file}`))
    }
    // The bare editor gets this string and the workbench the file written from it, so both start
    // with the same text. The typing script asks the workbench to save at its end, which is
    // another reason to keep the string.
    const typed = largeClass('Typed', TYPED_LENGTH)
    writeFileSync(join(aotRoot, FOLDER, 'Typed.xml'), typed)
    // The bare window loads the built page, so this has to come before its first run.
    await buildBareEditor()

    // `JSON.stringify` makes the text a string literal that can stand in the script despite its
    // quotes and line breaks. In the page, `replaceAll` turns `Large` into the name of the current
    // turn, such as `Large3`.
    const text = JSON.stringify(largeClass('Large'))
    const showText = openEach(`showText(${text}.replaceAll('Large', name))`)
    // This is an expression for the page, not a finished path: `name` is the loop variable in the
    // script of `openEach`.
    const path = `'${FOLDER}/' + name + '.xml'`
    const openFile = openEach(
      `dispatchEvent(new CustomEvent('xpp:open-file', { detail: { relPath: ${path} } }))`,
    )
    const bare = await runInWindow<number[]>('bare editor', showText)
    const workbench = await runInWindow<number[]>('workbench', openFile, { aotRoot })

    const showTyped = `showText(${JSON.stringify(typed)})`
    const openTyped = `dispatchEvent(new CustomEvent('xpp:open-file', { detail: { relPath: '${FOLDER}/Typed.xml' } }))`
    const bareKeys = await runInWindow<number[]>('bare editor', typeInto(showTyped))
    const workbenchKeys = await runInWindow<number[]>('workbench', typeInto(openTyped), { aotRoot })
    // Opening uses the median, typing the mean of 43 characters. A single key that waits 430 ms
    // longer adds 10 ms to that mean but would hardly move a median.
    return [
      {
        name: 'opening an element file of 1 MB',
        value: median(workbench.result),
        unit: 'ms',
        baseline: { name: 'the bare code editor with the same text', value: median(bare.result) },
        aim: 2.5,
      },
      {
        name: `typing a character in a class of ${typed.split('\n').length} lines`,
        value: mean(workbenchKeys.result),
        unit: 'ms',
        baseline: { name: 'the bare code editor with the same text', value: mean(bareKeys.result) },
        aim: 1.5,
      },
    ]
  })

/** A page script that returns the milliseconds until each text was painted. The first run is a warm-up. */
const openEach = (open: string) => `(async () => {
  const painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  const times = []
  for (let file = 0; file < ${FILES}; file++) {
    const name = 'Large' + file
    // Let the background work for the previous file finish.
    await new Promise((resolve) => setTimeout(resolve, 1000))
    await painted()
    const start = performance.now()
    ${open}
    while (!document.querySelector('.view-lines')?.textContent.includes(name)) await painted()
    times.push(performance.now() - start)
  }
  return times.slice(1)
})()`

/** A page script that types a statement in a method and returns the milliseconds for each character. */
const typeInto = (open: string) => `(async () => {
  const painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms))
  ${open}
  while (!document.querySelector('.view-lines')?.textContent.includes('Typed')) await painted()
  // The first diagnostics, lenses and folds of a file aren't part of typing.
  await pause(5000)
  const input = document.querySelector('.native-edit-context')
  input.focus()
  const press = (key, keyCode) => input.dispatchEvent(new KeyboardEvent('keydown', { key, keyCode, bubbles: true }))
  // To the first line of a method.
  for (let line = 1; line < 61; line++) press('ArrowDown', 40)
  press('End', 35)
  await pause(1000)
  const { editContext } = input
  const times = []
  for (const text of 'rental = this.findRental(custAccount, id); ') {
    const start = performance.now()
    const at = editContext.selectionStart
    const update = { text, updateRangeStart: at, updateRangeEnd: at, selectionStart: at + 1, selectionEnd: at + 1 }
    editContext.dispatchEvent(new TextUpdateEvent('textupdate', update))
    await painted()
    times.push(performance.now() - start)
    await pause(80)
  }
  // The window would ask before it closes.
  globalThis.tarnForge?.menuRelay('menu:save')
  while (document.querySelector('.editor-tab.dirty')) await pause(50)
  return times
})()`

/** Unlike the median, it includes the few characters that wait for other work. */
const mean = (times: number[]) => times.reduce((sum, time) => sum + time, 0) / times.length
