import type { ChannelEnd } from './desktop.ts'

/** A process that holds ends of channels: a child, or the page as it is loaded now. */
export interface Holder {
  /** Called with each text that the other end has posted, and with null when it has closed. */
  deliver(port: number, text: string | null): void
}

interface Channel {
  holders: [Holder | null, Holder | null]
  /** What was posted to an end before anybody held it. */
  waiting: [(string | null)[], (string | null)[]]
}

/**
 * The channels between the page and the children. Main passes the texts on unread, in their order. An end that nobody
 * holds yet keeps its texts; a holder that goes away closes its ends, so that the other side always hears of it.
 */
export const openChannels = () => {
  const channels = new Map<number, Channel>()
  let last = 0

  const relay = (from: Holder, port: number, text: string | null) => {
    const number = port >> 1
    const side = port & 1 ? 1 : 0
    const other = port & 1 ? 0 : 1
    const channel = channels.get(number)
    if (channel?.holders[side] !== from) return
    const holder = channel.holders[other]
    if (holder) holder.deliver(number * 2 + other, text)
    else channel.waiting[other].push(text)
    if (text !== null) return
    if (holder) channels.delete(number)
    else channel.holders[side] = null
  }

  return {
    create: (): [ChannelEnd, ChannelEnd] => {
      last++
      channels.set(last, { holders: [null, null], waiting: [[], []] })
      return [
        { channel: last, side: 0 },
        { channel: last, side: 1 },
      ]
    },
    /** `tell` lets the holder know its port's number; then it gets what has waited for it. */
    give: (end: ChannelEnd, holder: Holder, tell: (port: number) => void) => {
      const channel = channels.get(end.channel)
      if (!channel || channel.holders[end.side]) throw new Error('This end of the channel was handed out before')
      channel.holders[end.side] = holder
      const port = end.channel * 2 + end.side
      tell(port)
      for (const text of channel.waiting[end.side].splice(0)) {
        holder.deliver(port, text)
        if (text === null) channels.delete(end.channel)
      }
    },
    /**
     * Passes on the text that a holder has posted on its port; null closes the port. On a port of another holder it does
     * nothing.
     */
    relay,
    /** Closes all ends of a holder that has gone. */
    drop: (holder: Holder) => {
      for (const [number, { holders }] of channels)
        for (const side of [0, 1] as const) if (holders[side] === holder) relay(holder, number * 2 + side, null)
    },
  }
}

export type Channels = ReturnType<typeof openChannels>
