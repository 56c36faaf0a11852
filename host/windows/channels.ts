export interface WindowRequests {
  /** False also for a page without a window. */
  'win:is-maximized': () => boolean
}
export interface WindowSends {
  'win:minimize': () => void
  'win:toggle-maximize': () => void
  'win:close': () => void
}
export interface WindowPushes {
  'win:maximized-changed': (maximized: boolean) => void
}
