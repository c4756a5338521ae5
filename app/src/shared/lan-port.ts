/**
 * What the LAN process and the writer say to each other, over a port of their own. Both are of one build.
 *
 * A session has a number, `conn`, that never comes again. It lives from "open" to "closed", which comes once, however the
 * session ended, and is the last word of it; what the writer says of a session that is no longer open is ignored. Of each
 * session the writer has at most one message that it has not answered with "handled": that is the pace of the other PC.
 */
export type LanToWriter =
  /** Whether other PCs can reach this one. Until `decided`, that may change at any moment. */
  | { t: 'listening'; on: boolean; decided: boolean }
  /** The first address of a PC is known, or its last one is no longer. */
  | { t: 'found' | 'lost'; node: string }
  /** The PC has proved who it is. `dial` is the writer's own number for its wish, null when the other PC dialled. */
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
