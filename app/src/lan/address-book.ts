/** The addresses of the pharmacy's PCs: where each is heard now, and where it was reached before. */
import type { Peer } from './peers.ts'

export interface Candidate {
  address: string
  /** Whether discovery hears the PC there now. */
  heard: boolean
  heardAt: number
  /** When it was last reached there; null when it never was, or hasn't been for some tries. */
  provenAt: number | null
  failures: number
}

const PROVEN_FAILURES_KEPT = 3

export interface AddressBookEvents {
  /** The first address of a PC is known. */
  found(node: string): void
  /** The last one is no longer. */
  lost(node: string): void
}

export class AddressBook {
  private readonly events: AddressBookEvents
  private readonly book = new Map<string, Map<string, Candidate>>()

  constructor(events: AddressBookEvents) {
    this.events = events
  }

  /** Where it was reached before this start. */
  remember({ node, address }: Peer): void {
    const known = this.book.get(node)?.get(address)
    if (known) known.provenAt ??= 0
    else this.add(node, { address, heard: false, heardAt: 0, provenAt: 0, failures: 0 })
  }

  private add(node: string, candidate: Candidate): void {
    const known = this.book.get(node)
    if (known) known.set(candidate.address, candidate)
    else {
      this.book.set(node, new Map([[candidate.address, candidate]]))
      this.events.found(node)
    }
  }

  heard({ node, address }: Peer, heardAt: number): void {
    const known = this.book.get(node)?.get(address)
    if (known) Object.assign(known, { heard: true, heardAt })
    else this.add(node, { address, heard: true, heardAt, provenAt: null, failures: 0 })
  }

  /** Where it was reached it may be reached again. */
  gone({ node, address }: Peer): void {
    const known = this.book.get(node)?.get(address)
    if (!known) return
    known.heard = false
    if (known.provenAt === null) this.forget(node, address)
  }

  noneHeard(): void {
    for (const addresses of this.book.values()) for (const known of addresses.values()) known.heard = false
  }

  isProven({ node, address }: Peer): boolean {
    return (this.book.get(node)?.get(address)?.provenAt ?? null) !== null
  }

  addressesOf(node: string): string[] {
    return [...(this.book.get(node)?.keys() ?? [])]
  }

  /**
   * Where to try next: where the PC was reached since this start, then where it is heard, and only then where it was reached
   * before. A router that was off for a moment gives new addresses, and at each of the old ones nobody answers for seconds.
   */
  next(node: string, tried: ReadonlySet<Candidate>): Candidate | undefined {
    const wasReached = ({ provenAt }: Candidate) => Number(provenAt !== null)
    const untried = [...(this.book.get(node)?.values() ?? [])].filter(candidate => !tried.has(candidate))
    return untried.sort(
      (a, b) =>
        (b.provenAt ?? 0) - (a.provenAt ?? 0) ||
        Number(b.heard) - Number(a.heard) ||
        wasReached(b) - wasReached(a) ||
        b.heardAt - a.heardAt,
    )[0]
  }

  reached(candidate: Candidate, now: number): void {
    candidate.provenAt = now
    candidate.failures = 0
  }

  /** While this PC can't hear the others, it forgets none of their addresses. */
  failed(node: string, candidate: Candidate, hearing: boolean): void {
    if (++candidate.failures < PROVEN_FAILURES_KEPT) return
    candidate.provenAt = null
    if (!candidate.heard && hearing) this.forget(node, candidate.address)
  }

  forgetUnless(mayProve: (node: string) => boolean): void {
    for (const node of this.book.keys())
      if (!mayProve(node)) for (const address of this.addressesOf(node)) this.forget(node, address)
  }

  private forget(node: string, address: string): void {
    const addresses = this.book.get(node)
    if (!addresses?.delete(address) || addresses.size > 0) return
    this.book.delete(node)
    this.events.lost(node)
  }
}
