/**
 * Watches whether other PCs can reach this one: Windows' firewall is read now and then, and the LAN process is told when the
 * answer changes.
 *
 * 1. Windows' answer decides. Until the first one no PC can reach this one.
 * 2. If Windows fails to answer often enough, this PC accepts connections: a firewall that blocks them does so anyway.
 * 3. Once decided it stays so until Windows says otherwise.
 * 4. After a change that may have more to follow, the next reads come soon. A PC alone in its pharmacy reads no more.
 */
import type { NetworkInterfaceInfo } from 'node:os'
import type { FirewallLook } from './windows-firewall.ts'

const NETWORK_LOOK_EVERY_MS = 10_000
/** A read that is due so soon after a look at the network is made then, and not 10 seconds later. */
const ALMOST_DUE_MS = 3000
const READ_EVERY_LISTENING_MS = 30 * 60_000
const READ_EVERY_NOT_LISTENING_MS = 10 * 60_000
const READ_WITHIN_MS = 45_000
const RETRY_SOON_MS = 10_000
const READ_SOON_MS = 15_000
const SOON_READS = 4
const READ_AFTER_FALLBACK_MS = 60_000
const FALLBACK_READS = 5
const TIMEOUTS_BEFORE_LISTENING = 4
const FAILURES_BEFORE_LISTENING = 2

export interface ListenWatchDeps {
  look(): Promise<FirewallLook>
  /** A text that changes when the PC's network does. */
  network(): string
  /** Whether the pharmacy has other PCs in use. */
  others(): boolean
  changed(listening: boolean): void
}

export class ListenWatch {
  private readonly deps: ListenWatchDeps
  private listening: boolean | null = null
  /** Whether Windows' rules keep other PCs out. */
  private trouble = false
  private answered = false
  private timeouts = 0
  private failures = 0
  private fallbackLeft = FALLBACK_READS
  private soonLeft = 0
  private nextRead = 0
  private network = ''
  private lastRead: Promise<unknown> = Promise.resolve()
  private reading = false
  private readAgain = false
  private screenRead: Promise<FirewallLook> | null = null

  constructor(deps: ListenWatchDeps) {
    this.deps = deps
  }

  /** Whether other PCs can reach this one; null until that is decided. */
  current(): boolean | null {
    return this.listening
  }

  /** Whether the pharmacy has other PCs, and Windows' rules keep them from reaching this one. */
  keepsFromOthers(): boolean {
    return this.listening === false && this.trouble && this.deps.others()
  }

  start(): void {
    this.hasMoved()
    setInterval(() => this.tick(), NETWORK_LOOK_EVERY_MS).unref()
    this.look()
  }

  /** Reads the firewall. If a read has begun already, one more follows, since the first may have missed a change. */
  look(): void {
    this.readAgain = this.reading
    if (this.reading) return
    this.reading = true
    void this.read().then(() => {
      this.reading = false
      if (this.readAgain) this.look()
    })
  }

  /** Reads the firewall for a screen that waits for the answer. */
  lookForScreen(): Promise<FirewallLook> {
    this.screenRead ??= this.read(() => {
      this.screenRead = null
    })
    return this.screenRead
  }

  private tick(): void {
    const moved = this.hasMoved()
    if (this.answered && !this.deps.others()) return
    if (moved) this.soonLeft = SOON_READS
    if (moved || (!this.reading && performance.now() + ALMOST_DUE_MS >= this.nextRead)) this.look()
  }

  private hasMoved(): boolean {
    const before = this.network
    try {
      this.network = this.deps.network()
    } catch {} // the system can't say just now
    return this.network !== before
  }

  /** Reads run one after the other. */
  private read(begins = () => {}): Promise<FirewallLook> {
    const read = this.lastRead.then(async () => {
      begins()
      const late = Promise.withResolvers<'timedOut'>()
      const timer = setTimeout(() => late.resolve('timedOut'), READ_WITHIN_MS)
      const look = await Promise.race([this.deps.look().catch(() => null), late.promise])
      clearTimeout(timer)
      this.settle(look)
      return look
    })
    this.lastRead = read
    return read
  }

  private settle(look: FirewallLook): void {
    const before = this.listening
    if (look === 'timedOut') {
      if (++this.timeouts >= TIMEOUTS_BEFORE_LISTENING) this.listening ??= true
    } else if (look === null) {
      if (++this.failures >= FAILURES_BEFORE_LISTENING) this.listening ??= true
    } else {
      this.timeouts = 0
      this.failures = 0
      this.answered = true
      this.trouble = look.firewall !== 'allowed'
      this.listening = look.mayListen
      if (look.mayListen) this.soonLeft = 0
      else if (before) this.soonLeft = SOON_READS
    }
    this.nextRead = performance.now() + this.untilNextRead()
    if (this.listening !== null && this.listening !== before) this.deps.changed(this.listening)
  }

  private untilNextRead(): number {
    if (this.listening === null) return RETRY_SOON_MS
    if (!this.answered && this.fallbackLeft > 0) {
      this.fallbackLeft--
      return READ_AFTER_FALLBACK_MS
    }
    if (this.soonLeft > 0) {
      this.soonLeft--
      return READ_SOON_MS
    }
    return this.listening ? READ_EVERY_LISTENING_MS : READ_EVERY_NOT_LISTENING_MS
  }
}

export const networkKey = (interfaces: NodeJS.Dict<NetworkInterfaceInfo[]>): string =>
  Object.entries(interfaces)
    .map(([name, addresses = []]) => [name, ...addresses.map(({ address }) => address).sort()].join(','))
    .sort()
    .join(';')
