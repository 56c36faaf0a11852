/*
 * Draws one page of recorded deploys as a table, with a model filter, paging buttons and rows that
 * unfold to their stages. `refresh` requests the page that `offset` and the filter describe, and
 * `show` turns the reply into rows. Paging, filtering and unfolding only change that state and
 * then refresh, so the table has a single path by which it is redrawn. The state lives in the
 * closure of `createDeployHistoryView`, which the listeners and the timer registered there share.
 */
import './deploy-history.css'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { DeployHistoryPage } from '../../host/deploy-ledger/channels'
import { bridge } from '../bridge'
import { classNames } from '../dom/class-names'
import { h } from '../dom/h'
import type { View } from '../layout/view'
import { toolButton } from '../widgets/buttons'
import { ensureId, selectInput, setOptions } from '../widgets/fields'
import { refreshIcon } from '../widgets/icon'
import { rowLabel } from '../widgets/row-label'
import { createToolbar } from '../widgets/toolbar'
import { type DeployRunRowModel, deployHistoryPageModel, distinctDeployModels } from './history-rows'

const DEPLOY_HISTORY_PAGE_SIZE = 20
/** The start of a deploy is shown as "5 minutes ago". */
const UPDATE_INTERVAL_MS = 60_000
/**
 * The order must match the cells that `renderRun` builds: the glyph under the empty title, five
 * texts, then the ids. The length is also the width of the row that holds the stages.
 */
const COLUMNS = ['', 'Model', 'Environment', 'Pipeline', 'Started', 'Duration', 'Ids']
const EXPAND_HINT = 'click for the stage breakdown'
const ALL_MODELS = { value: '', label: 'All models' }
const NO_RUNS: DeployHistoryPage = { runs: [], total: 0, offset: 0, limit: DEPLOY_HISTORY_PAGE_SIZE }
const EMPTY_TEXT =
  'No deployments recorded yet — every finished deploy (Build → Sync / pac) lands here with its outcome, duration and stage breakdown.'

/** The DEPLOYS tab. It loads each time it is shown, and while it is, after each change of the history. */
export function createDeployHistoryView(): View {
  let offset = 0
  let expandedKey: string | null = null
  let shownJson = ''
  const latest = createLatest()

  const filter = selectInput([ALL_MODELS], { className: 'deploy-history-filter', onchange: () => goTo(0) })
  const toolbar = createToolbar('Deployment history', [
    h('label', { className: 'deploy-history-filter-label note', htmlFor: ensureId(filter) }, 'Model:'),
    filter,
    'spacer',
    toolButton('Refresh', {
      icon: refreshIcon,
      className: 'deploy-history-refresh',
      onclick: () => void refresh(),
    }),
  ])
  toolbar.classList.add('deploy-history-toolbar')

  const body = h('tbody')
  const head = h('thead', {}, h('tr', {}, ...COLUMNS.map((title) => h('th', {}, title))))
  const table = h('table', { className: 'deploy-history-table' }, head, body)
  const tableWrap = h('div', { className: 'deploy-history-table-wrap' }, table)
  const empty = h('div', { className: 'deploy-history-empty text-dim', hidden: true })

  const previous = toolButton('‹ Prev', {
    disabled: true,
    onclick: () => goTo(offset - DEPLOY_HISTORY_PAGE_SIZE),
  })
  const next = toolButton('Next ›', {
    disabled: true,
    onclick: () => goTo(offset + DEPLOY_HISTORY_PAGE_SIZE),
  })
  const range = h('span', { className: 'deploy-history-range note' })
  const footer = createToolbar('Pages', [
    previous,
    range,
    next,
    'spacer',
    toolButton('Open ledger folder', {
      className: 'deploy-history-open-folder',
      onclick: () => void bridge.deployLedger.reveal().catch(reportUnexpected),
    }),
  ])
  footer.classList.add('deploy-history-footer')

  const element = h('div', { className: 'deploy-history' }, toolbar, tableWrap, empty, footer)
  // `checkVisibility` is false while the element is detached or not displayed, so a hidden tab
  // sends no requests. `onShow` catches up on what was missed.
  const refreshIfVisible = () => element.checkVisibility() && void refresh()
  bridge.deployLedger.onChanged(refreshIfVisible)
  setInterval(refreshIfVisible, UPDATE_INTERVAL_MS)
  // Each workspace folder has a history of its own.
  bridge.context.onChanged(() => {
    // With a single choice left, `filter.length` is 1 again, which makes `refresh` offer the
    // models of the new folder once a page with runs arrives.
    setOptions(filter, [ALL_MODELS])
    offset = 0
    refreshIfVisible()
  })

  return {
    element,
    onShow: () => void refresh(),
  }

  // The filter comes here with 0, because a position among the runs of one model means nothing for
  // another. The clamp keeps a step back from going below the first run: from 10, the target of
  // -10 becomes 0.
  function goTo(newOffset: number) {
    offset = Math.max(0, newOffset)
    expandedKey = null
    tableWrap.scrollTop = 0
    void refresh()
  }

  /** Never rejects: a failure is shown in place of the table. */
  async function refresh() {
    const model = filter.value
    // Paging, the timer and change events can start a request while another is under way. A reply
    // that is no longer current is dropped below, so a slow one can't replace a newer page.
    const isCurrent = latest.begin()
    try {
      const page = await bridge.deployLedger.list({
        offset,
        limit: DEPLOY_HISTORY_PAGE_SIZE,
        ...(model && { model }),
      })
      if (!isCurrent()) return
      // The choices are those of the first page that has any runs.
      if (filter.length === 1) setOptions(filter, [ALL_MODELS, ...distinctDeployModels(page)])
      show(page, EMPTY_TEXT)
    } catch (error) {
      // `NO_RUNS` has offset 0 and total 0, so the range is blank and both paging buttons are
      // disabled. The view's own `offset` stays, and the next refresh asks for the same page
      // again.
      if (isCurrent()) show(NO_RUNS, `Deployment history is unavailable (${messageOf(error)})`)
    }
  }

  function show(page: DeployHistoryPage, emptyText: string) {
    const content = deployHistoryPageModel(page, Date.now())
    // `expandedKey` is part of the comparison because unfolding a row changes the table but not
    // the page. The texts include relative times, so the same runs are drawn again when "1 minute
    // ago" becomes "2 minutes ago".
    const json = JSON.stringify([content, expandedKey, emptyText])
    if (json === shownJson) return // Text that is selected stays so.
    shownJson = json
    const { rows, rangeText, hasPrev, hasNext } = content
    // `replaceChildren` removes the focused row and the focus with it. The key is read beforehand,
    // and the new row that has it gets the focus without moving the scroll position.
    const focusedKey = body.querySelector<HTMLElement>(':focus')?.dataset.key
    body.replaceChildren(...rows.flatMap(renderRun))
    if (focusedKey)
      [...body.rows].find((row) => row.dataset.key === focusedKey)?.focus({ preventScroll: true })
    tableWrap.hidden = rows.length === 0
    empty.hidden = rows.length > 0
    empty.textContent = emptyText
    range.textContent = rangeText
    previous.disabled = !hasPrev
    next.disabled = !hasNext
  }

  function renderRun(run: DeployRunRowModel): HTMLElement[] {
    // A run with neither stages nor an error has nothing to unfold, so its row gets no key, hint
    // or handlers.
    const isExpandable = run.stageRows.length > 0 || run.errorText !== ''
    const isExpanded = isExpandable && run.key === expandedKey
    const row = h(
      'tr',
      {
        className: classNames(
          'deploy-history-row',
          run.cls,
          isExpandable && 'expandable',
          isExpanded && 'expanded',
        ),
      },
      glyphCell(run),
      ...[run.model, run.environment, run.pipelineText, run.startedText, run.durationText].map((text) =>
        h('td', { title: isExpandable ? `${text}\n${EXPAND_HINT}` : text }, rowLabel(text)),
      ),
      idsCell(run.correlationText),
    )
    if (isExpandable) makeExpandable(row, run.key)
    return isExpanded ? [row, renderStages(run)] : [row]
  }

  // Makes the row work by mouse and keyboard. There is one `expandedKey` for the table, so
  // unfolding a run folds the one that was open, and a click on the open run sets it to null.
  function makeExpandable(row: HTMLElement, key: string) {
    row.title = EXPAND_HINT
    row.tabIndex = 0
    row.dataset.key = key
    row.onclick = () => {
      expandedKey = expandedKey === key ? null : key
      void refresh()
    }
    row.onkeydown = (event) => {
      if (event.key !== 'Enter' && event.key !== ' ') return
      // Without this, the space bar would also scroll.
      event.preventDefault()
      row.click()
    }
  }
}

/**
 * The stages go into a table of their own inside one wide cell, so their columns don't have to
 * line up with those of the runs.
 */
function renderStages({ stageRows, errorText }: DeployRunRowModel): HTMLElement {
  const stages = stageRows.map((stage) =>
    h(
      'tr',
      {},
      glyphCell(stage),
      h('td', {}, stage.name),
      h('td', {}, stage.durationText),
      idsCell(stage.detail),
    ),
  )
  const cell = h(
    'td',
    { colSpan: COLUMNS.length },
    h('table', { className: 'deploy-history-stages' }, ...stages),
  )
  if (errorText) cell.append(h('div', { className: 'deploy-history-error text-error' }, errorText))
  return h('tr', { className: 'deploy-history-detail-row' }, cell)
}

function glyphCell({
  glyph,
  cls,
  outcome,
}: Pick<DeployRunRowModel, 'glyph' | 'cls' | 'outcome'>): HTMLElement {
  return h('td', { className: `deploy-history-glyph ${cls}`, title: outcome }, glyph)
}

function idsCell(text: string): HTMLElement {
  return h('td', { className: 'deploy-history-ids', title: text }, text)
}
