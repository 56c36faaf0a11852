import { bridge } from '../bridge'
import { h } from '../dom/h'
import { STATUS_CHANNEL_TITLES, type StatusChannel } from './status-texts'

const LOG_TAIL_LINES = 80

/** The drop-down with the last log lines of a channel, as they were when it opened. */
export function createChannelDetails() {
  const element = h('section', { id: 'status-details', className: 'raised', hidden: true, tabIndex: 0 })
  let chosen: StatusChannel | null = null

  return {
    element,

    /** Closes the drop-down of this channel, or opens it in place of another channel's. */
    async toggle(channel: StatusChannel) {
      if (channel === chosen) {
        chosen = null
        element.hidden = true
        return
      }
      const before = chosen
      chosen = channel
      const lines = await bridge.status.logTail(channel, LOG_TAIL_LINES).catch(() => null)
      if (chosen !== channel) return
      if (lines) show(channel, lines)
      else chosen = before
    },
  }

  function show(channel: StatusChannel, lines: string[]) {
    element.ariaLabel = STATUS_CHANNEL_TITLES[channel]
    element.replaceChildren(
      h('div', { className: 'status-details-title' }, STATUS_CHANNEL_TITLES[channel]),
      h('pre', {}, lines.length > 0 ? lines.join('\n') : '(no log lines yet)'),
    )
    element.hidden = false
    element.scrollTop = element.scrollHeight
  }
}
