import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { h } from '../dom/h'

/** The content of a side-bar view or a panel tab. */
export interface View {
  element: HTMLElement
  /** Called each time the view comes on screen, also when a stored layout shows it at start-up. */
  onShow?(): void
  /** Called when the view is selected, so that the user can type into it. */
  focus?(): void
}

export interface LazyView<T extends View> extends View {
  /** Creates the view if it doesn't exist yet, without showing it. */
  load(): Promise<T>
}

/**
 * A placeholder that can be registered at start-up and creates the real view on first use. `create` typically
 * calls `import()`. A failure is shown in the placeholder, and the next use tries again.
 */
export function lazyView<T extends View>(create: () => Promise<T>): LazyView<T> {
  const element = h('div', { className: 'lazy-view' })
  let loading: Promise<T> | undefined

  return {
    element,
    load,
    onShow: () => ifStillVisible((view) => view.onShow?.()),
    focus: () => ifStillVisible((view) => view.focus?.()),
  }

  function load() {
    loading ??= create().then(
      (view) => {
        element.replaceChildren(view.element)
        return view
      },
      (error) => {
        loading = undefined
        element.replaceChildren(
          h('p', { className: 'empty-message' }, `could not load this view: ${messageOf(error)}`),
        )
        throw error
      },
    )
    return loading
  }

  function ifStillVisible(use: (view: T) => void) {
    load()
      .then((view) => element.checkVisibility() && use(view))
      .catch(reportUnexpected)
  }
}
