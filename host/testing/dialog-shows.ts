import type { Page } from 'puppeteer-core'
import { expect } from 'vitest'

/** Waits until the shell's dialog layer shows these texts in sequence. */
export async function dialogShows(page: Page, ...texts: string[]): Promise<void> {
  const session = await page.createCDPSession()
  const shownTexts = async () => {
    const { root } = await session.send('DOM.getDocument', { depth: -1, pierce: true })
    const dialogs = JSON.stringify(root).match(/"nodeName":"DIALOG".*/)?.[0] ?? ''
    const shown = [...dialogs.matchAll(/"nodeName":"#text".*?"nodeValue":"(.*?)"/g)].map(([, text]) => text)
    return shown.join(' | ')
  }
  await expect.poll(shownTexts).toContain(texts.join(' | '))
}
