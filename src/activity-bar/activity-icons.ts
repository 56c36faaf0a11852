/**
 * Builds the icons as SVG strings by wrapping shapes on a 24 by 24 grid in one shared element. The
 * element is hidden from assistive technology, so the button that shows an icon must supply the
 * name. Stroke and fill aren't set here and have to come from CSS.
 */
const svg = (shapes: string) => `<svg viewBox="0 0 24 24" aria-hidden="true">${shapes}</svg>`

/** Outline icons, drawn in the current text colour. */
export const activityIcons = {
  explorer: svg('<path d="M8 3h7l4 4v10H8zM15 3v4h4M8 7H5v14h10v-4"/>'),
  search: svg('<circle cx="10.5" cy="10.5" r="6.5"/><path d="m15.5 15.5 5 5"/>'),
  projects: svg('<path d="M3 6h6l2 2h10v11H3zM3 12h18"/>'),
  testing: svg('<path d="M9 3h6M10 3v6l-5 10q-.5 2 1.5 2h11q2 0 1.5-2L14 9V3M8 15h8"/>'),
  sourceControl: svg(
    '<circle cx="6" cy="5" r="2.5"/><circle cx="6" cy="19" r="2.5"/><circle cx="18" cy="8" r="2.5"/><path d="M6 7.500v9M18 10.500c0 4-8 3-11.5 6"/>',
  ),
  chat: svg('<path d="M4 5h16v11h-9l-4 4v-4H4zM12 7.500l.9 2.1 2.1.9-2.1.9-.9 2.1-.9-2.1-2.1-.9 2.1-.9z"/>'),
  settings: svg(
    '<circle cx="12" cy="12" r="3.5"/><path d="M12 3v3M12 18v3M3 12h3M18 12h3M5.6 5.600l2.2 2.200M16.2 16.200l2.2 2.200M18.4 5.600l-2.2 2.200M7.8 16.200l-2.2 2.2"/>',
  ),
}
