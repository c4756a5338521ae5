/**
 * The core of the LAN process: it knows where the pharmacy's PCs are, lets them in, dials them when the writer asks, and
 * carries messages between them and the writer. Only PCs that have proved themselves get that far.
 */

import type { Port } from '@corvessa/shell/child'
import { ed25519Verifier, PharmacyKeys } from '@corvessa/sync'
import { KEYS_WANTED_EVERY_MS, type LanOpenMessage } from '../shared/lan-messages.ts'
import type { LanToWriter, WriterToLan } from '../shared/lan-port.ts'
import { isDial, type LanDial, type LanProven, withProvenDial, withProvenHost } from '../shared/lan-proven.ts'
import { AddressBook, type Candidate } from './address-book.ts'
import type { Connection, Session } from './channel.ts'
import { dialSecure } from './dialler.ts'
import { startFolderDiscovery } from './folder-discovery.ts'
import { LanListener } from './listener.ts'
import { startMdnsDiscovery } from './mdns-discovery.ts'
import { type Discovery, type DiscoveryEvents, hostFrom, hostOf, type Peer } from './peers.ts'
import { openRemoteSigner } from './remote-signer.ts'

/**
 * Used with mDNS only. The folder kind binds any free port on loopback.
 */
const LAN_PORT = 47470

/**
 * What main's open message carries, with the port to the writer and two ways back to main. Here
 * proven is what an earlier run kept, and onProven gets the whole new state each time, not the
 * change.
 */
export interface GateOptions extends Omit<LanOpenMessage, 'type'> {
  writer: Port<LanToWriter, WriterToLan>
  onProven(proven: LanProven): void
  onKeysWanted(): void
}

export interface Gate {
  /** On which other PCs reach this one, or 0. */
  port(): number
  /** Rejects when this PC can't be reached although it should. */
  setListening(on: boolean): Promise<void>
  /**
   * Takes effect before it returns. A list that PharmacyKeys doesn't take over changes nothing.
   */
  keysChanged(keys: LanOpenMessage['keys']['keys'], version: number): void
}

interface OpenSession {
  node: string
  connection: Connection
  /** Called one by one, as the writer answers "handled". */
  unanswered: (() => void)[]
}

/** In milliseconds; unlike the PC's clock it never goes back. */
const now = () => performance.now()

/**
 * Resolves once the listener is bound, if it should listen, and rejects when it can't be. All
 * state lives in this closure, and the writer is listened to last, when everything its messages
 * touch exists.
 */
export const openGate = async (options: GateOptions): Promise<Gate> => {
  const { deviceId, pharmacyId, publicKey, secrets, discovery: kind, writer, onProven, onKeysWanted } = options
  const own = { deviceId, pharmacyId, publicKey, retiredAt: null }
  const keys = new PharmacyKeys({ pharmacyId, now: Date.now, own }, options.keys.keys, options.keys.version)
  // There is no signing key here: requests go to the writer, whose "signed" messages bring the
  // answers back.
  const signer = openRemoteSigner(writer.post)
  const identity = { deviceId, pharmacyId, psk: Buffer.from(secrets.psk, 'hex'), signer }
  const check = { keys: keys.proofs, verifier: ed25519Verifier }

  const book = new AddressBook({
    found: node => writer.post({ t: 'found', node }),
    lost: node => writer.post({ t: 'lost', node }),
  })
  const sessions = new Map<number, OpenSession>()
  // Counts up and never uses a number twice, so a late message from the writer for a closed
  // session finds nothing and is dropped.
  let lastConn = 0
  let { proven, decided } = options
  /** The host from which each PC last dialled in. */
  const dialledInFrom = new Map<string, string>()
  let listening: { listener: LanListener; port: number; discovery: Discovery } | null = null
  let lastChange: Promise<void> = Promise.resolve()
  // So that the first unknown PC asks for keys at once, whatever now() answers.
  let keysWantedAt = Number.NEGATIVE_INFINITY

  const prove = (changed: LanProven): void => {
    proven = changed
    onProven(proven)
  }

  const provenHosts = {
    has: (address: string) => proven.hosts.includes(address),
    // A known address goes through withProvenHost again, but main hears only of new ones.
    add: (address: string) => {
      const known = provenHosts.has(address)
      proven = withProvenHost(proven, address)
      if (!known) onProven(proven)
    },
  }

  // For both directions; dial is the writer's number for its request, or null when the other PC
  // dialled. The session is in the map before "open" is posted, so an answer to that message finds
  // it.
  const openSession = (node: string, connection: Connection, dial: number | null): Session => {
    const conn = ++lastConn
    const session: OpenSession = { node, connection, unanswered: [] }
    sessions.set(conn, session)
    listening?.discovery.reached(node)
    writer.post({ t: 'open', conn, node, dial })
    return {
      receive: text =>
        new Promise(resolve => {
          // Nobody will answer "handled" for a closed session, so waiting for it would never end.
          if (!sessions.has(conn)) return resolve()
          session.unanswered.push(resolve)
          writer.post({ t: 'message', conn, text })
        }),
      closed: () => {
        // Only the first call gets past this line, so the writer hears "closed" once. Texts still
        // waiting for "handled" are released, for no answer will come.
        if (!sessions.delete(conn)) return
        for (const done of session.unanswered) done()
        writer.post({ t: 'closed', conn })
      },
    }
  }

  /** A PC that dialled in can be dialled there too, also after a start at which it isn't heard yet. */
  const keepWhereDialledIn = (node: string): void => {
    const host = dialledInFrom.get(node)
    if (host === undefined) return
    const heardThere = book.addressesOf(node).filter(address => hostOf(address) === host)
    const usual = kind.kind === 'mdns' ? [`ws://${host}:${LAN_PORT}`] : []
    for (const address of heardThere.length > 0 ? heardThere : usual) {
      const dial: LanDial = { node, address }
      // This runs at each sighting and each dialling in, so main is told only when the entry is
      // new.
      if (!proven.dials.some(held => isDial(held, dial))) prove(withProvenDial(proven, dial))
    }
  }

  // Ends in exactly one message: "open" from openSession, or "dialFailed" when no candidate is
  // left. The book is asked anew after each failure, so an address heard meanwhile still gets its
  // turn, while tried keeps any from coming twice.
  const dial = async (node: string, number: number): Promise<void> => {
    const tried = new Set<Candidate>()
    for (let candidate = book.next(node, tried); candidate; candidate = book.next(node, tried)) {
      // Checked before each try, since the key list may change while an earlier one is running.
      if (!keys.mayProve(node)) break
      tried.add(candidate)
      const { address } = candidate
      try {
        await dialSecure(address, node, { identity, check }, connection => openSession(node, connection, number))
      } catch {
        book.failed(node, candidate, listening !== null)
        continue
      }
      book.reached(candidate, now())
      // The last entry is the latest. When it is this address already, nothing is written and main
      // isn't told.
      const latest = proven.dials.at(-1)
      if (!latest || !isDial(latest, { node, address })) prove(withProvenDial(proven, { node, address }))
      return
    }
    listening?.discovery.dialFailed(node)
    writer.post({ t: 'dialFailed', dial: number })
  }

  const discoveryEvents: DiscoveryEvents = {
    found: peer => {
      // The book must know the peer's address first, because keepWhereDialledIn looks it up there.
      book.heard(peer, now())
      keepWhereDialledIn(peer.node)
    },
    lost: peer => book.gone(peer),
    proven: (peer: Peer) => book.isProven(peer),
    accept: node => {
      if (keys.mayProve(node)) return true
      // One time for all unknown PCs together: a second stranger within the interval is refused
      // without asking main again.
      if (now() - keysWantedAt >= KEYS_WANTED_EVERY_MS) {
        keysWantedAt = now()
        onKeysWanted()
      }
      return false
    },
  }

  const discover = (port: number): Discovery => {
    const { tag, announceKey } = secrets
    const about = { deviceId, port, tag, now }
    return kind.kind === 'folder'
      ? startFolderDiscovery({ ...about, folder: kind.folder }, discoveryEvents)
      : startMdnsDiscovery(
          { ...about, announceKey: Buffer.from(announceKey, 'hex'), wallClock: Date.now },
          discoveryEvents,
        )
  }

  const openListening = async (): Promise<void> => {
    const place = kind.kind === 'mdns' ? { host: '0.0.0.0', port: LAN_PORT } : { host: '127.0.0.1', port: 0 }
    const listener = new LanListener({
      ...place,
      identity,
      check,
      now,
      proven: provenHosts,
      open: (connection, { node, address }) => {
        // Must be set before the next call, which reads it.
        dialledInFrom.set(node, hostFrom(address))
        keepWhereDialledIn(node)
        return openSession(node, connection, null)
      },
    })
    // May differ from the port asked for, so discovery is given the one that was really bound.
    const port = await listener.listen()
    decided = true
    // Posted before discovery starts, so the writer hears "listening" ahead of any "found" that
    // comes from it.
    writer.post({ t: 'listening', on: true, decided })
    listening = { listener, port, discovery: discover(port) }
  }

  const closeListening = async ({ listener, discovery }: NonNullable<typeof listening>): Promise<void> => {
    discovery.stop()
    // Cleared before the wait, so that port() answers 0 and nothing calls the stopped discovery.
    // The sessions that were dialled in close next, and "listening" is posted after them.
    listening = null
    await listener.close()
    book.noneHeard()
    writer.post({ t: 'listening', on: false, decided })
  }

  // Does nothing when the state is already as wanted, except for a first decision: undecided, not
  // listening and told false, it only posts that this is now decided.
  const setListening = async (on: boolean): Promise<void> => {
    if (on && !listening) await openListening()
    else if (!on && listening) await closeListening(listening)
    if (decided) return
    decided = true
    writer.post({ t: 'listening', on: false, decided })
  }

  if (options.listening) await openListening()
  else writer.post({ t: 'listening', on: false, decided })
  // Addresses from an earlier run make PCs known before they are heard. Whoever may no longer
  // prove itself, such as a retired PC, is left out.
  for (const dialled of proven.dials) {
    if (dialled.node !== deviceId && keys.mayProve(dialled.node)) book.remember(dialled)
  }

  writer.listen(message => {
    switch (message.t) {
      case 'dial':
        // Not awaited: messages go on being taken while a dial tries its addresses, and several
        // dials may run at once.
        void dial(message.node, message.dial)
        break
      case 'send':
        sessions.get(message.conn)?.connection.send(message.text)
        break
      case 'close':
        sessions.get(message.conn)?.connection.close(message.reason)
        break
      case 'handled':
        // Answers go to the oldest unanswered text, so the writer owes one "handled" for each
        // message, in any session by itself. One too many does nothing.
        sessions.get(message.conn)?.unanswered.shift()?.()
        break
      case 'signed':
        signer.signed(message.id, message.signature)
    }
  })

  return {
    port: () => listening?.port ?? 0,
    setListening: on => {
      // Changes run one after another, so opening and closing never overlap. The caller gets the
      // failure through changed, while lastChange swallows it, or every later change would fail
      // too.
      const changed = lastChange.then(() => setListening(on))
      lastChange = changed.catch(() => {})
      return changed
    },
    keysChanged: (list, version) => {
      if (!keys.replace(list, version)) return
      // Goes through a copy, because closing a session takes it out of the map.
      for (const { node, connection } of [...sessions.values()]) if (!keys.mayProve(node)) connection.close('retired')
      book.forgetUnless(keys.mayProve.bind(keys))
    },
  }
}
