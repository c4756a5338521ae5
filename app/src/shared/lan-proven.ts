/** The addresses at which this PC and the pharmacy's others have reached each other. They are kept sealed on the disk. */
export interface LanProven {
  /** The addresses from which PCs dialled in and proved themselves, the latest last. */
  hosts: string[]
  /** Where this PC reached others, or would reach one that dialled in, the latest last. */
  dials: LanDial[]
}

export interface LanDial {
  node: string
  address: string
}

const PROVEN_ADDRESSES_KEPT = 64

export const NO_PROVEN: LanProven = { hosts: [], dials: [] }

export const withProvenHost = (proven: LanProven, host: string): LanProven => ({
  ...proven,
  hosts: [...proven.hosts.filter(held => held !== host), host].slice(-PROVEN_ADDRESSES_KEPT),
})

export const isDial = (held: LanDial, { node, address }: LanDial): boolean =>
  held.node === node && held.address === address

export const withProvenDial = (proven: LanProven, { node, address }: LanDial): LanProven => ({
  ...proven,
  dials: [...proven.dials.filter(held => !isDial(held, { node, address })), { node, address }].slice(
    -PROVEN_ADDRESSES_KEPT,
  ),
})

const isShortText = (value: unknown): value is string => typeof value === 'string' && value.length <= 256

/** What can be used of a value that was read from a file. */
export const provenFrom = (value: unknown): LanProven => {
  if (typeof value !== 'object' || value === null) return NO_PROVEN
  const list = (name: string): unknown[] => {
    const held: unknown = Reflect.get(value, name)
    return Array.isArray(held) ? held : []
  }
  const dials = list('dials').flatMap(held => {
    const { node, address } = (held ?? {}) as Partial<Record<string, unknown>>
    return isShortText(node) && isShortText(address) ? [{ node, address }] : []
  })
  return {
    hosts: list('hosts').filter(isShortText).slice(-PROVEN_ADDRESSES_KEPT),
    dials: dials.slice(-PROVEN_ADDRESSES_KEPT),
  }
}
