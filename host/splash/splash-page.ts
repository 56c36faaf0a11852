/*
 * Builds what the splash window needs: its options, the HTML page and the script that runs in it.
 * The host renders the page with a version and a status, publishes the script beside it as
 * splash.js, and from then on drives the page with the call strings that splashScript returns. The
 * names in SplashCommand must therefore stay equal to the functions declared in SPLASH_SCRIPT.
 * Script and styles also meet in the class names that settle puts on the body.
 */
import { APP_ICON_DATA_URI } from '../shell/app-icon'
import type { WindowOptions } from '../shell/desktop-shell'

const SPLASH_PRODUCT_NAME = 'Tarnforge'
export const SPLASH_INITIAL_STATUS = 'Starting Tarnforge…'
export const SPLASH_READY_STATUS = 'Ready — click to continue ✓'

/**
 * Goes into the src attribute unescaped, and the page's policy admits images from data: URIs only.
 */
const SPLASH_LOGO_DATA_URI = APP_ICON_DATA_URI
const SPLASH_TAGLINE = 'A standalone IDE for Microsoft D365 F&O X++ development'
const SPLASH_COMPANY = 'Fenwold'
const SPLASH_PARTNER_ID = 'Makers of Tarnforge'

/**
 * Height and background are read again by the page: the script zooms out when the viewport is
 * lower than this height (255 of 340 gives 0.75), and the background fills the body, so one edit
 * here changes both sides.
 */
export const SPLASH_WINDOW = {
  width: 520,
  height: 340,
  background: '#1e1e1e',
  title: SPLASH_PRODUCT_NAME,
  resizable: false,
  alwaysOnTop: true,
  menu: false,
} as const satisfies WindowOptions

/** The functions of the splash page that the host calls, each with one text argument. */
export type SplashCommand = 'showStatus' | 'showReady' | 'showFailed'

/** Builds a call for the page. For `showReady` and `showFailed` it resolves when the user dismisses the splash. */
export function splashScript(command: SplashCommand, text: string): string {
  // JSON.stringify turns the text into a quoted literal, so quotes, backslashes and line breaks
  // can't end the argument early: a "b" becomes showStatus("a \"b\"").
  return `${command}(${JSON.stringify(text)})`
}

/** Builds the page. It needs only its own script, so it can be shown before anything else is ready. */
export function createSplashHtml(version: string, status = SPLASH_INITIAL_STATUS): string {
  // The policy blocks everything that isn't listed, so a new font, request or inline script fails
  // until it is added there. STYLES is declared further down, which works because it is read only
  // when this function is called.
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'; script-src 'self'">
<meta name="theme-color" content="${SPLASH_WINDOW.background}">
<title>${SPLASH_PRODUCT_NAME}</title>
<style>${STYLES}</style>
</head>
<body>
<main>
  <img src="${SPLASH_LOGO_DATA_URI}" alt="${SPLASH_COMPANY}">
  <h1>${SPLASH_PRODUCT_NAME}</h1>
  <p>${escapeHtml(SPLASH_TAGLINE)}</p>
  <p class="dim">Version ${escapeHtml(version)}</p>
  <p id="status" role="status">${escapeHtml(status)}</p>
  <div id="progress"><div></div></div>
  <p id="hint" class="dim">Click anywhere, or press Enter / Escape</p>
</main>
<footer class="dim">${SPLASH_COMPANY}<br>${SPLASH_PARTNER_ID}</footer>
<script src="splash.js"></script>
</body>
</html>`
}

/**
 * The sliding bar is 40% of 220px, so 88px wide, and its translation is relative to itself: -100%
 * starts it just outside the left edge and 250% (220px) ends it just outside the right one. The
 * hint is hidden by visibility, which reserves its space, so nothing moves when it appears.
 */
const STYLES = `
  html { height: 100%; }
  body {
    box-sizing: border-box; height: 100%; margin: 0; padding: 12px 16px 10px; overflow: hidden;
    display: flex; flex-direction: column; align-items: center; text-align: center;
    background: ${SPLASH_WINDOW.background}; color: #d0d0d0; user-select: none; cursor: default;
    font: 13px/18px 'Segoe UI', system-ui, 'Noto Sans', 'DejaVu Sans', sans-serif;
  }
  main { flex: 1; display: flex; flex-direction: column; align-items: center; justify-content: center; }
  img { box-sizing: border-box; width: 96px; height: 96px; padding: 8px; border-radius: 14px; background: #fff; }
  h1 { margin: 6px 0 0; font-size: 24px; line-height: 30px; color: #f2f2f2; }
  p { margin: 0; }
  .dim { font-size: 11px; line-height: 15px; color: #9a9a9a; }
  #status { margin: 8px 0 6px; max-height: 54px; overflow: auto; overflow-wrap: anywhere; }
  #progress { width: 220px; height: 3px; overflow: hidden; background: #2f2f31; }
  #progress div { width: 40%; height: 100%; background: #0078d4; animation: slide 1.2s linear infinite; }
  @keyframes slide { from { transform: translateX(-100%); } to { transform: translateX(250%); } }
  #hint { margin-top: 5px; visibility: hidden; }

  .done { cursor: pointer; }
  .done #hint { visibility: visible; }
  .done #status { color: var(--outcome); }
  .done #progress div { width: 100%; background: var(--outcome); animation: none; }
  .ready { --outcome: #0078d4; }
  .ready #status { font-weight: 600; }
  .failed { --outcome: #f48771; }
`

/** Served as splash.js, because an isolated web app refuses inline scripts. */
export const SPLASH_SCRIPT = `
  // The browser applies the workbench's zoom to every page of its origin, but this window has a fixed size.
  const fitWindow = () => { document.body.style.zoom = Math.min(1, innerHeight / ${SPLASH_WINDOW.height}) }
  fitWindow()
  addEventListener('resize', fitWindow)
  // The browser's own shortcuts, such as Ctrl+P for printing, are those of the workbench a moment later.
  addEventListener('keydown', (event) => { if (event.ctrlKey) event.preventDefault() })

  function showStatus(text) { document.getElementById('status').textContent = text }
  function showReady(text) { return settle('ready', text) }
  function showFailed(text) { return settle('failed', text) }
  function settle(outcome, text) {
    showStatus(text)
    document.body.className = 'done ' + outcome
    return new Promise((dismiss) => {
      addEventListener('click', () => dismiss())
      addEventListener('keydown', ({ key }) => { if (key === 'Enter' || key === 'Escape') dismiss() })
    })
  }
`

/**
 * The ampersand must be replaced first; otherwise the entities made by the later steps would be
 * escaped again and < would end up as &amp;lt;.
 */
function escapeHtml(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
}
