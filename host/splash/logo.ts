/** Tarnforge's mark: a peak above its mountain lake, with the glow of the forge in it. */
const LOGO = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 96 96">
  <path fill="#17324d" d="M48 12 86 56H10z"/>
  <path fill="#f0883e" d="M48 30c9 9 12 14 12 19a12 12 0 0 1-3 7H39a12 12 0 0 1-3-7c0-5 4-8 6-12 1 3 2 4 4 5 0-5 0-8 2-12z"/>
  <path fill="none" stroke="#0078d4" stroke-width="5" stroke-linecap="round" d="M14 65h68M26 75h44M38 85h20"/>
</svg>`

export const SPLASH_LOGO_DATA_URI = `data:image/svg+xml,${encodeURIComponent(LOGO)}`
