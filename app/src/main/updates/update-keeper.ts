/**
 * The updates of one run: when to look for one, which is ready to install, and which were refused and are still to be told to
 * the cloud, one with each check.
 *
 * 1. One check runs at a time, and one timer waits for the next.
 * 2. While the program closes to install an update, no check puts another in its place.
 * 3. A check that fails changes nothing and comes again sooner.
 */
import { parseVersion, UPDATE_REFUSAL_HEADER } from '@corvessa/cloud'
import type { UpdateState } from '../../shared/updates.ts'
import type { ReadyUpdate, UpdateTrust } from './installer-check.ts'
import type { RefusalNote, UpdateRefusal } from './refusal-note.ts'
import { checkAndDownload, type Headers } from './update-check.ts'
import type { Updater } from './updater.ts'

const CHECK_EVERY_MS = 4 * 60 * 60_000
const RETRY_EVERY_MS = 30 * 60_000
const MAX_PENDING_REFUSALS = 4

export interface UpdateKeeperOptions {
  updater: Updater
  trust: UpdateTrust
  /** The headers for the feed, made anew for each check. */
  headers(): Promise<Headers>
  changed(state: UpdateState): void
  note: RefusalNote
  log(line: string): void
  /** A random number from 0 up to 1. */
  random(): number
}

export class UpdateKeeper {
  private readonly options: UpdateKeeperOptions
  private ready: ReadyUpdate | null = null
  /** The refused updates that the cloud hasn't been told of, the oldest first. */
  private refusals: UpdateRefusal[]
  private restarting = false
  private checking: Promise<void> | null = null
  private timer: NodeJS.Timeout | undefined
  private stopped = false

  constructor(options: UpdateKeeperOptions) {
    this.options = options
    this.refusals = options.note.load().slice(-MAX_PENDING_REFUSALS)
  }

  readyUpdate(): ReadyUpdate | null {
    return this.ready
  }

  state(): UpdateState {
    if (!this.ready) return { state: 'none' }
    return { state: this.restarting ? 'restarting' : 'ready', version: this.ready.version }
  }

  /** Whether the program is closing to install the update. */
  setRestarting(restarting: boolean): void {
    if (restarting === this.restarting) return
    this.restarting = restarting
    this.options.changed(this.state())
  }

  /** To be called when the ready update did not pass the test before its start. */
  refused(refusal: UpdateRefusal): void {
    const before = this.state()
    this.ready = null
    this.restarting = false
    this.remember(refusal)
    if (before.state !== 'none') this.options.changed(this.state())
    this.resume()
  }

  start(firstCheckMs: number): void {
    this.schedule(firstCheckMs)
  }

  stop(): void {
    this.stopped = true
    clearTimeout(this.timer)
  }

  isStopped(): boolean {
    return this.stopped
  }

  /** To be called when the program stays open after all: the checks go on. */
  resume(): void {
    this.stopped = false
    if (!this.checking) this.schedule(this.around(CHECK_EVERY_MS))
  }

  /** Looks for an update, or waits for the check that is running. It never fails. */
  check(): Promise<void> {
    this.checking ??= this.checkOnce().then(next => {
      this.checking = null
      this.schedule(next)
    })
    return this.checking
  }

  private schedule(ms: number): void {
    clearTimeout(this.timer)
    if (!this.stopped) this.timer = setTimeout(() => void this.check(), ms).unref()
  }

  /** Up to a tenth more or less, so that the PCs of all pharmacies don't ask at the same moment. */
  private around(ms: number): number {
    return Math.round(ms * (0.9 + 0.2 * this.options.random()))
  }

  /** Checks once, and answers in how many milliseconds to check again. */
  private async checkOnce(): Promise<number> {
    const { updater, trust, headers, log } = this.options
    const [told] = this.refusals
    const withRefusal = async () => ({
      ...(await headers()),
      ...(told && { [UPDATE_REFUSAL_HEADER]: `${told.version} ${told.reason}` }),
    })
    try {
      const outcome = await checkAndDownload(updater, withRefusal, trust)
      if (told) this.forget(told)
      if (outcome.outcome === 'refused') {
        log(`update not taken: ${outcome.reason}`)
        this.remember(outcome)
      }
      this.hold(outcome.outcome === 'ready' ? outcome.update : null)
      return this.around(CHECK_EVERY_MS)
    } catch (error) {
      log(`update check didn't go through: ${codeOf(error)}`)
      return this.around(RETRY_EVERY_MS)
    }
  }

  private hold(update: ReadyUpdate | null): void {
    const { ready } = this
    const same = update?.version === ready?.version && update?.file === ready?.file && update?.sha512 === ready?.sha512
    if (this.restarting || same) return
    this.ready = update
    this.options.changed(this.state())
  }

  private remember({ version, reason }: UpdateRefusal): void {
    if (!parseVersion(version)) return
    const others = this.refusals.filter(refusal => refusal.version !== version)
    this.keep([...others, { version, reason }].slice(-MAX_PENDING_REFUSALS))
  }

  /**
   * Removes a refusal that the cloud has been told of. If the same version was refused since for another reason, that one
   * stays.
   */
  private forget(told: UpdateRefusal): void {
    this.keep(this.refusals.filter(({ version, reason }) => version !== told.version || reason !== told.reason))
  }

  private keep(refusals: UpdateRefusal[]): void {
    this.refusals = refusals
    this.options.note.save(refusals)
  }
}

/** A code for the failure. Its text isn't logged, since it may hold a secret. */
const codeOf = (error: unknown): string => {
  if (!(error instanceof Error)) return 'unknown'
  const codes = [error, error.cause].map(failed => (failed instanceof Error && 'code' in failed ? failed.code : null))
  const code = codes.find(one => typeof one === 'string' && /^[A-Z0-9_]{1,64}$/.test(one))
  return typeof code === 'string' ? code : error.name
}
