import type { Port } from './port.ts'

export type { Port } from './port.ts'

/** What the shell offers to the program's bridge script, and to nobody else in the page. */
export interface PageShell {
  /** Asks main's call of this name; rejects with the message of whatever it threw. */
  call(name: string, question?: unknown): Promise<unknown>
  /** The port that main hands to this load of the page under this name; it waits for it. */
  port<Sent = unknown, Received = never>(name: string): Promise<Port<Sent, Received>>
}
