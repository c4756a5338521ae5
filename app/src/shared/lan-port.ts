/**
 * What the LAN process and the writer say to each other, over a port of their own. Both are of one build.
 *
 * A session has a number, `conn`, that is never used again. It lasts from "open" to "closed". "closed" comes once, however the
 * session ended, and nothing comes after it; what the writer still sends for that session is ignored. Each message of a session
 * is answered with "handled" before the next one comes, so the other PC can't send faster than the writer works.
 */
export type LanToWriter =
  /** Whether other PCs can reach this one. Until `decided`, that may change at any moment. */
  | { t: 'listening'; on: boolean; decided: boolean }
  /** The first address of a PC is known, or its last one is no longer. */
  | { t: 'found' | 'lost'; node: string }
  /** The PC has proved who it is. `dial` is the number of the writer's "dial", or null when the other PC dialled. */
  | { t: 'open'; conn: number; node: string; dial: number | null }
  | { t: 'message'; conn: number; text: string }
  | { t: 'closed'; conn: number }
  /** The PC was reached at none of its addresses. Every "dial" is answered by this or by an "open". */
  | { t: 'dialFailed'; dial: number }
  /** The text of a device proof, to be signed with this PC's key within two seconds. */
  | { t: 'sign'; id: number; text: string }

export type WriterToLan =
  | { t: 'dial'; dial: number; node: string }
  | { t: 'send'; conn: number; text: string }
  | { t: 'close'; conn: number; reason: string }
  /** The session's message has been taken in; the next one may come. */
  | { t: 'handled'; conn: number }
  /** The signature in base64, or null: the writer doesn't sign this. */
  | { t: 'signed'; id: number; signature: string | null }

/** The most that one message may have, in UTF-8. A longer one ends the session. */
export const MAX_MESSAGE_BYTES = 8 * 1024 * 1024
