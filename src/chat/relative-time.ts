/** The age of an ISO 8601 time, or its date once it is a week old. Empty for an invalid time. */
export function chatRelativeTime(time: string, now: number): string {
  const date = new Date(time)
  const minutes = Math.floor((now - date.getTime()) / 60_000)
  const hours = Math.floor(minutes / 60)
  const days = Math.floor(hours / 24)
  if (Number.isNaN(minutes)) return ''
  if (minutes < 1) return 'just now'
  if (hours < 1) return `${minutes}m ago`
  if (days < 1) return `${hours}h ago`
  return days < 7 ? `${days}d ago` : date.toLocaleDateString()
}
