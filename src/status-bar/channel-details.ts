import { bridge } from '../bridge'
import { h } from '../dom/h'
import { watchPopup } from '../widgets/context-menu'
import { STATUS_CHANNEL_TITLES, type StatusChannel } from './status-texts'

const LOG_TAIL_LINES = 80

/** The drop-down that shows a channel's last log lines. It isn't updated while it is open. */
export function createChannelDetails() {
  const element = h('section', { id: 'status-details', className: 'raised', hidden: true, tabIndex: 0 })
  let openChannel: StatusChannel | null = null
  let unwatch: (() => void) | undefined

  return {
    element,

    /** Closes the drop-down if it shows this channel; otherwise opens it for this channel, whose segment is `opener`. */
    async toggle(channel: StatusChannel, opener: HTMLElement) {
      const wasOpen = channel === openChannel
      close()
      if (wasOpen) return
      openChannel = channel
      const lines = await bridge.status.logTail(channel, LOG_TAIL_LINES).catch(() => null)
      if (openChannel !== channel) return
      if (!lines) openChannel = null
      else show(channel, lines, opener)
    },
  }

  function show(channel: StatusChannel, lines: string[], opener: HTMLElement) {
    element.ariaLabel = STATUS_CHANNEL_TITLES[channel]
    element.replaceChildren(
      h('div', { className: 'status-details-title' }, STATUS_CHANNEL_TITLES[channel]),
      h('pre', {}, lines.length > 0 ? lines.join('\n') : '(no log lines yet)'),
    )
    element.hidden = false
    element.scrollTop = element.scrollHeight
    unwatch = watchPopup([element, opener], (byPress) => {
      if (!byPress) opener.focus()
      close()
    })
  }

  function close() {
    unwatch?.()
    unwatch = undefined
    openChannel = null
    element.hidden = true
  }
}
