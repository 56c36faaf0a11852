/*
 * Turns metadata type names into icon kinds and icon kinds into inline SVG. A type name is tested
 * against an ordered pattern list to get its kind, and the kind then picks the shape markup that
 * is wrapped in a 16 by 16 drawing. The wrapper carries the shared stroke settings, so a shape
 * states only what differs.
 */
import type { Icon } from '../widgets/icon'

/**
 * Set once on the svg element and inherited by its shapes; `currentColor` makes the icon follow
 * the text colour around it.
 */
const STROKE =
  'fill="none" stroke="currentColor" stroke-width="1.1" stroke-linecap="round" stroke-linejoin="round"'
/**
 * Overrides the inherited outline on a single shape, for filled dots and stars.
 */
const SOLID = 'fill="currentColor" stroke="none"'
const path = (d: string) => `<path d="${d}"/>`
const ring = (x: number, y: number, r: number) => `<circle cx="${x}" cy="${y}" r="${r}"/>`
const dot = (x: number, y: number, r: number) => `<circle ${SOLID} cx="${x}" cy="${y}" r="${r}"/>`

// Letters are drawn as paths: SVG text would become part of the row's text.
const AX_ICON_SVG = {
  class:
    '<path d="M3.5 4C1.5 4 3 8 1 8c2 0 .5 4 2.5 4M12.5 4c2 0 .5 4 2.5 4-2 0-.5 4-2.5 4"/>' +
    '<path stroke-width="1.7" d="M9.8 6.1a2.3 2.7 0 1 0 0 3.8"/>',
  table: path('M2.5 3.5h11v9h-11zM2.5 6.5h11M2.5 9.5h11M6.5 3.5v9'),
  form: path('M2.5 2.5h11v11h-11zM2.5 6.5h11') + dot(4.7, 4.5, 0.9),
  enum: path('m2 4 1 1 1.5-2M2 8l1 1 1.5-2M2 12l1 1 1.5-2M7 4.5h7M7 8.5h7M7 12.5h7'),
  edt: ring(3.3, 9, 2) + ring(9.7, 9, 2) + path('M5.5 7v4M7.5 4.5V11M14.5 3.5v9'),
  menu: path('M2.5 4.5h11M2.5 8.5h11M2.5 12.5h11'),
  query: path('M2.5 3.5h11l-4 5v5l-3-1.5V8.5z'),
  view: path('M2.5 2.5h11v3h-11zM2.5 10.5q5.5-5.5 11 0-5.5 5.5-11 0z') + dot(8, 10.5, 1.3),
  report: path('M3.5 1.5h6l3 3v10h-9zM5.5 12V9.5M8 12V6.5M10.5 12V8'),
  security: path('m8 2 5 1.8V8c0 3-2.5 5-5 6-2.5-1-5-3-5-6V3.8zM6 8l1.5 1.5L10 6.5'),
  workflow:
    ring(3.5, 4, 1.8) + ring(3.5, 12, 1.8) + ring(12.5, 8, 1.8) + path('m5.2 4.7 5.6 2.6M5.2 11.3l5.6-2.6'),
  service: ring(8, 8, 3.2) + path('M8 1.5v3M8 11.5v3M1.5 8h3M11.5 8h3'),
  entity: `<ellipse cx="8" cy="4" rx="5" ry="2"/>${path('M3 4v8a5 2 0 0 0 10 0V4M3 8a5 2 0 0 0 10 0')}`,
  folder: path('M1.5 3.5H6l1.5 2h7v7h-13z'),
  sparkles: `<path ${SOLID} d="m7 2.5 1.6 4.4L13 8.5l-4.4 1.6L7 14.5l-1.6-4.4L1 8.5l4.4-1.6z"/>${dot(13, 3, 1.2)}`,
  unknown: path('m8 3 5 5-5 5-5-5z'),
}

export type AxIconKind = keyof typeof AX_ICON_SVG

/**
 * The first match wins, and case is ignored. The anchors matter: "AxMenuItemDisplay" gives `menu`,
 * but "AxMenuExtension" and "AxFormExtension" match nothing and end up as `unknown`. No pattern
 * yields `folder` or `sparkles`, so those kinds have to be passed to `axIcon` directly.
 */
const KIND_BY_TYPE: [RegExp, AxIconKind][] = [
  [/^axclass(extension)?$/i, 'class'],
  [/^axtable(extension)?$/i, 'table'],
  [/^axform$/i, 'form'],
  [/^axenum(extension)?$/i, 'enum'],
  [/^axedt$/i, 'edt'],
  [/^axmenu($|item)/i, 'menu'],
  [/^axquery$/i, 'query'],
  [/^axview$/i, 'view'],
  [/^axreport$/i, 'report'],
  [/^axsecurity/i, 'security'],
  [/^axworkflow/i, 'workflow'],
  [/^axservice(group)?$/i, 'service'],
  [/^axdataentity/i, 'entity'],
]

export function iconKindForAxType(axType: string): AxIconKind {
  return KIND_BY_TYPE.find(([pattern]) => pattern.test(axType))?.[1] ?? 'unknown'
}

export function axIcon(kind: AxIconKind): Icon {
  return {
    svg: `<svg class="ax-icon" data-ax-icon="${kind}" viewBox="0 0 16 16" ${STROKE}>${AX_ICON_SVG[kind]}</svg>`,
  }
}
