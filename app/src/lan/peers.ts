/** The pharmacy's PCs that were heard, and where. However much is announced, this stays small. */
export const MAX_DEVICES_HEARD = 64
const MAX_ADDRESSES_PER_DEVICE = 4

/** A PC at an address, which is "ws://", its host, ":" and its port. */
export interface Peer {
  node: string
  address: string
}

export const hostOf = (address: string): string => address.slice('ws://'.length, address.lastIndexOf(':'))

/** As it stands in an address, with the host in the form of the remote end of a connection or a packet. */
export const hostFrom = (remote: string): string => {
  const host = remote.replace(/^::ffff:/, '')
  return host.includes(':') ? `[${host}]` : host
}

export interface DiscoveryEvents {
  found(peer: Peer): void
  lost(peer: Peer): void
  /** Whether a PC that isn't held yet may be. */
  accept(node: string): boolean
  /** Whether the PC has been reached there. */
  proven(peer: Peer): boolean
}

/** Finds the other PCs, from when this PC begins to listen until it ends. */
export interface Discovery {
  stop(): void
  /** A session with the PC has opened. */
  reached(node: string): void
  /** The PC was dialled at all of its addresses, in vain. */
  dialFailed(node: string): void
}

export class Peers {
  private readonly events: DiscoveryEvents
  /** When each address was heard last, the one heard longest ago first. */
  private readonly heardAt = new Map<string, Map<string, number>>()

  constructor(events: DiscoveryEvents) {
    this.events = events
  }

  has(node: string): boolean {
    return this.heardAt.has(node)
  }

  heard(peer: Peer, now: number): void {
    const { node, address } = peer
    const { accept, found, proven } = this.events
    const known = this.heardAt.get(node)
    if (!known && (!accept(node) || this.heardAt.size === MAX_DEVICES_HEARD)) return
    const addresses = known ?? new Map<string, number>()
    if (addresses.delete(address)) {
      addresses.set(address, now)
      return
    }
    const held = [...addresses.keys()]
    const full = held.length === MAX_ADDRESSES_PER_DEVICE
    const replaced =
      held.find(old => hostOf(old) === hostOf(address)) ??
      (full ? held.find(old => !proven({ node, address: old })) : undefined)
    if (full && replaced === undefined) return
    addresses.set(address, now)
    this.heardAt.set(node, addresses)
    found(peer) // before the old address is lost: the PC was there all the time
    if (replaced !== undefined) this.gone({ node, address: replaced })
  }

  gone({ node, address }: Peer): void {
    const addresses = this.heardAt.get(node)
    if (!addresses?.delete(address)) return
    if (addresses.size === 0) this.heardAt.delete(node)
    this.events.lost({ node, address })
  }

  dropNode(node: string): void {
    for (const address of this.heardAt.get(node)?.keys() ?? []) this.gone({ node, address })
  }

  forgetBefore(time: number): void {
    for (const [node, addresses] of this.heardAt)
      for (const [address, heardAt] of addresses) if (heardAt < time) this.gone({ node, address })
  }
}
