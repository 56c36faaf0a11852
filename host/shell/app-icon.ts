export const APP_ICON_SVG = `<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256" viewBox="0 0 32 32">
  <rect width="32" height="32" rx="6" fill="#0078d4"/>
  <path fill="#fff" d="M5 9h22c0 4-4 6-8 6v4l4 5H9l4-5v-4C8 15 5 13 5 9z"/>
</svg>`

/** The icon of every window, and the logo on the splash. */
export const APP_ICON_DATA_URI = `data:image/svg+xml,${encodeURIComponent(APP_ICON_SVG)}`
