/*
 * Measures the AOT explorer and the Search view on a folder of many metadata files. The page
 * script waits until the index is complete, picks the types with at least `ROWS` elements and then
 * opens them, scrolls, reloads and searches, returning one list of times per activity. The order
 * matters: scrolling needs the type that was opened last, and the reloads are checked against the
 * scroll position that it left. `measure` reduces each list to its median.
 */
import { type Measure, median } from './figure'
import { metadataFolder } from './metadata-folder'
import { pageTimers } from './page-timers'
import { runInWindow } from './run-in-window'

/** The most elements that the explorer lists for one type. */
const ROWS = 1000
/**
 * The length of a frame at about 60 frames per second, rounded down. The aims below allow two of
 * them, 32 ms.
 */
const FRAME_MS = 16

// Runs in the page. Each measurement ends when the frame is painted.
const script = `(async () => {
  const tree = document.querySelector('#aot-tree')
  ${pageTimers('#dock-left')}
  const child = (parent, name) =>
    [...parent.querySelectorAll(':scope > details')].find((node) => node.firstElementChild.textContent === name)

  let summary
  do { await pause(200); summary = await tarnForge.aot.summary() } while (!summary.tier4Complete)
  const large = summary.modelTypes.filter(({ count }) => count >= ${ROWS})
  if (large.length === 0) throw new Error('no type has ${ROWS} elements; measure with more files')
  const search = (text, input = '#aot-search') => {
    const field = document.querySelector(input)
    field.value = text
    field.dispatchEvent(new Event('input'))
  }

  const opening = []
  for (let turn = 0; turn < 10; turn++) {
    // Searching and then clearing the search collapses the tree.
    search('nothing has this name')
    await until(() => tree.textContent.startsWith('no matches'))
    search('')
    const { model, type, count } = large[turn % large.length]
    await until(() => child(tree, model))
    const modelNode = child(tree, model)
    modelNode.firstElementChild.click()
    const typeNode = child(modelNode, type + ' (' + count + ')')
    typeNode.scrollIntoView()
    opening.push(await timed(async () => {
      typeNode.firstElementChild.click()
      await until(() => typeNode.querySelectorAll('li').length >= ${ROWS})
    }))
  }

  const scrolling = []
  for (let page = 1; page <= 60; page++)
    scrolling.push(await timed(() => { tree.scrollTop = page * tree.clientHeight }))

  const scrollTop = tree.scrollTop
  const row = document.elementFromPoint(tree.getBoundingClientRect().x + 40, tree.getBoundingClientRect().y + 40)
  const before = row.getBoundingClientRect().y
  const saving = []
  for (let save = 0; save < 9; save++) {
    // The reload changes nothing visible, so measure how long it blocks the page's main thread.
    dispatchEvent(new CustomEvent('xpp:aot-reload'))
    let longest = 0
    for (let last = performance.now(), end = last + 300; last < end; ) {
      await pause(0)
      longest = Math.max(longest, performance.now() - last)
      last = performance.now()
    }
    saving.push(longest)
  }
  if (tree.scrollTop !== scrollTop || row.getBoundingClientRect().y !== before) throw new Error('a save moved the tree')

  const timeSearches = async (input, hitClass) => {
    const times = []
    for (const name of ['Fleet', 'Service', 'Table', 'Setup', 'Invoice', 'Branch', 'Damage', 'Event', 'Test']) {
      for (const hit of document.querySelectorAll(hitClass)) hit.dataset.old = ''
      times.push(await timed(async () => {
        search(name, input)
        await until(() => document.querySelector(hitClass + ':not([data-old])'))
      }))
    }
    return times
  }
  const searching = await timeSearches('#aot-search', '.aot-hit')
  document.querySelector('[data-activity=search]').click()
  const finding = await timeSearches('#search-view-input', '.search-view-hit')
  return { opening, scrolling, saving, searching, finding }
})()`

/** The AOT explorer in the real window, over the real index. */
export const measure: Measure = async ({ files }) => {
  // The number of files decides whether the benchmark can run: if no type reaches 1,000 elements,
  // the page script throws and asks for more files.
  const aotRoot = await metadataFolder(files)
  const { result: times } = await runInWindow<Record<string, number[]>>('workbench', script, { aotRoot })
  // `what` has to be a key of the object that the page script returns. The compiler can't check
  // this, because the result is typed as a record with any string as key. `as const` keeps the
  // unit from widening to `string`.
  const figure = (name: string, what: string, aim: number) => ({
    name,
    value: median(times[what]!),
    unit: 'ms' as const,
    aim,
  })
  // Opening has 10 times, scrolling 60, and the other lists nine each. For `saving`, each entry is
  // already the longest block within 300 ms after a reload, so its figure is the median of nine
  // maxima and one slow reload doesn't decide it.
  return [
    figure(`opening a type of ${ROWS} elements`, 'opening', 50),
    figure('scrolling the open list by one page', 'scrolling', 2 * FRAME_MS),
    figure('longest main-thread block while the tree reloads after a save', 'saving', 2 * FRAME_MS),
    figure('explorer search, last keystroke to first results', 'searching', 300),
    figure('Search view, last keystroke to first results', 'finding', 300),
  ]
}
