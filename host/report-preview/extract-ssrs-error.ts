const FALLBACK_MESSAGE = 'SSRS render failed'
const MAX_MESSAGE_LENGTH = 2000
/** Real error pages have a few KB. The limit keeps a huge one from blocking the host's thread. */
const MAX_PAGE_LENGTH = 1_000_000
const ERROR_HEADING = 'Reporting Services Error'
const PRODUCT_NAME = 'SQL Server Reporting Services'

/** Returns the message of a Reporting Services error page as one line. */
export function extractSsrsError(html: string): string {
  const text = html
    .slice(0, MAX_PAGE_LENGTH)
    .replace(/<meta\b[^<>]*>|<(style|script)\b.*?(?:<\/\1\s*>|$)/gis, ' ')
    .replace(/<[^<>]+>/g, '\n')
  try {
    const lines = decodeEntities(text)
      .split('\n')
      .map((line) => line.replaceAll('Get Online Help', '').trim())
    const message = lines
      .slice(lines.indexOf(ERROR_HEADING) + 1)
      .filter((line) => line !== '' && line !== ERROR_HEADING && line !== PRODUCT_NAME)
      .join(' — ')
    return message.replace(/\s+/g, ' ').slice(0, MAX_MESSAGE_LENGTH) || FALLBACK_MESSAGE
  } catch (error) {
    if (error instanceof RangeError) return FALLBACK_MESSAGE // a reference beyond the Unicode range
    throw error
  }
}

function decodeEntities(text: string): string {
  return text
    .replace(/&#(\d+);/g, (_, digits) => String.fromCodePoint(Number(digits)))
    .replace(/&#x([\da-f]+);/gi, (_, digits) => String.fromCodePoint(Number.parseInt(digits, 16)))
    .replaceAll('&quot;', '"')
    .replaceAll('&apos;', "'")
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&amp;', '&')
}
