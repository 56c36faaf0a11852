/** Returns the local time of an ISO timestamp as "HH:MM:SS". */
export function localTime(timestamp: string): string {
  const date = new Date(timestamp)
  return [date.getHours(), date.getMinutes(), date.getSeconds()]
    .map((part) => `${part}`.padStart(2, '0'))
    .join(':')
}
