import { isRecord } from '@tarn-forge/common/type-guards'
import type { DevtoolsSession } from './devtools'

export interface Size {
  width: number
  height: number
}

export interface Rectangle extends Size {
  left: number
  top: number
}

/** What is needed to place a window. */
export interface Geometry {
  workArea: Rectangle
  /** What the browser adds around the page. */
  border: Size
}

export const NO_BORDER: Size = { width: 0, height: 0 }

/** The offset in pixels between cascaded windows of the same size. */
const CASCADE_OFFSET = 28
const DOT_SIZE = 10

/** Returns the outer bounds that centre a page. `position` counts the open windows of the same size. */
export function placeWindow(size: Size, { workArea, border }: Geometry, position = 0): Rectangle {
  const width = Math.min(size.width + border.width, workArea.width)
  const height = Math.min(size.height + border.height, workArea.height)
  // A cascaded window mustn't reach below the task bar, which would hide its status bar.
  const place = (start: number, available: number, length: number) =>
    start + Math.min(Math.round((available - length) / 2) + position * CASCADE_OFFSET, available - length)
  return {
    width,
    height,
    left: place(workArea.left, workArea.width, width),
    top: place(workArea.top, workArea.height, height),
  }
}

/**
 * A window of a web app is white until its page has painted, so it opens as a dot in the middle of its later bounds,
 * where the splash hides it. The browser enlarges it to its smallest window.
 */
export const dotInside = ({ left, top, width, height }: Rectangle): Rectangle => ({
  left: left + Math.round(width / 2),
  top: top + Math.round(height / 2),
  width: DOT_SIZE,
  height: DOT_SIZE,
})

/** Returns the part of the page's screen that task bars leave free. */
export async function readWorkArea(page: DevtoolsSession): Promise<Rectangle> {
  const read = () =>
    page.send('Runtime.evaluate', {
      expression:
        '({ left: screen.availLeft, top: screen.availTop, width: screen.availWidth, height: screen.availHeight })',
      returnByValue: true,
    })
  // The call fails if the page navigates meanwhile, so retry once.
  const { result } = await read().catch(read)
  return result.value as Rectangle
}

export function isGeometry(value: unknown): value is Geometry {
  if (!isRecord(value) || !isRecord(value.workArea) || !isRecord(value.border)) return false
  const { workArea, border } = value
  const numbers = [workArea.left, workArea.top, workArea.width, workArea.height, border.width, border.height]
  return numbers.every(Number.isInteger)
}
