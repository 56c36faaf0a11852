import type { Page } from 'puppeteer-core'
import { expect } from 'vitest'

/** Waits until the shell's dialog layer shows these texts in sequence. */
export async function dialogShows(page: Page, ...texts: string[]): Promise<void> {
  await expect.poll(await dialogReader(page)).toContain(texts.join(' | '))
}

/** Waits until no dialog is open. Until then, a request that needs the user shares the open question. */
export async function dialogCloses(page: Page): Promise<void> {
  await expect.poll(await dialogReader(page)).toBe('')
}

async function dialogReader(page: Page) {
  const session = await page.createCDPSession()
  return async () => {
    const { root } = await session.send('DOM.getDocument', { depth: -1, pierce: true })
    const dialogs = JSON.stringify(root).match(/"nodeName":"DIALOG".*/)?.[0] ?? ''
    const shown = [...dialogs.matchAll(/"nodeName":"#text".*?"nodeValue":"(.*?)"/g)].map(([, text]) => text)
    return shown.join(' | ')
  }
}
