import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { showToast } from '../toast/toast'
import type { MenuRow } from '../widgets/context-menu'
import { filterValue } from './filter-value'
import { type WebClientElement, type WebClientLink, webClientLink } from './web-client-link'

/** The menu label for each element type that the web client can show. */
const OPEN_LABELS: Record<string, string> = {
  AxForm: 'Open form in web client',
  AxMenuItemDisplay: 'Open form in web client',
  AxTable: 'Open table browser',
}

/** A generous upper bound on the menu items that target one form. */
const MENU_ITEM_LIMIT = 50

/** Returns the menu items that open a form, display menu item or table in the web client. */
export async function webClientRows(element: WebClientElement): Promise<MenuRow[]> {
  const label = OPEN_LABELS[element.type]
  if (!label) return []
  const link = await resolveWebLink(element).catch((error) =>
    refuse(`web link resolution failed: ${messageOf(error)}`),
  )
  const [openLabel, copyLabel] = [label, 'Copy web-client link']
  if (!link.ok) {
    return [openLabel, copyLabel].map((label) => ({ label, enabled: false, tooltip: link.reason }))
  }
  const { url, note } = link
  return [
    { label: openLabel, tooltip: note ? `${url} — ${note}` : url, run: () => open(url) },
    { label: copyLabel, tooltip: url, run: () => void copyLink(url) },
  ]
}

async function resolveWebLink({ name, type }: WebClientElement): Promise<WebClientLink> {
  const base = await bridge.webLinks.base()
  if (type !== 'AxForm') return webClientLink(base.baseUrl, { name, type })
  const query = `type:AxMenuItemDisplay property:Object=${filterValue(name)}`
  const { hits, partial, error } = await bridge.aot.searchQuery(query, MENU_ITEM_LIMIT)
  return webClientLink(
    base.baseUrl,
    { name, type },
    hits.map(({ element }) => element.name),
    !partial && !error,
  )
}

function open(url: string) {
  bridge.webLinks.open(url).catch(reportUnexpected)
}

async function copyLink(url: string) {
  try {
    await navigator.clipboard.writeText(url)
    showToast('web-client link copied')
  } catch {
    showToast('could not copy the web-client link', 'error')
  }
}
