import type { Page } from 'puppeteer-core'
import type * as createWorkbenchModule from '../workbench/create-workbench'
import type { Workbench } from '../workbench/workbench'
import { openPageWith } from './open-page-with'

declare const { createWorkbench }: typeof createWorkbenchModule
declare global {
  var workbench: Workbench
}

/** Like `openPageWith`, plus a global `workbench` in which no feature has been started. */
export async function openWorkbenchWith(...modules: string[]): Promise<Page> {
  const page = await openPageWith('workbench/create-workbench', ...modules)
  await page.evaluate(() => {
    // Never resolved: the page keeps the system's theme and doesn't store it.
    answers['settings.get'] = new Promise(() => {})
    window.workbench = createWorkbench()
  })
  return page
}
