import { bridge } from '../bridge'
import { h } from '../dom/h'
import { STATUS_CHANNEL_TITLES, type StatusChannel } from './status-texts'

const LOG_TAIL_LINES = 80

/** The drop-down that shows a channel's last log lines. It isn't updated while it is open. */
export function createChannelDetails() {
  const element = h('section', { id: 'status-details', className: 'raised', hidden: true, tabIndex: 0 })
  let openChannel: StatusChannel | null = null

  return {
    element,

    /** Closes the drop-down if it shows this channel; otherwise opens it for this channel. */
    async toggle(channel: StatusChannel) {
      if (channel === openChannel) {
        openChannel = null
        element.hidden = true
        return
      }
      const previous = openChannel
      openChannel = channel
      const lines = await bridge.status.logTail(channel, LOG_TAIL_LINES).catch(() => null)
      if (openChannel !== channel) return
      if (lines) show(channel, lines)
      else openChannel = previous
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
