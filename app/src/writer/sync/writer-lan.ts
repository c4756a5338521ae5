/**
 * The writer's end of the port to the LAN process. The LAN process finds the pharmacy's PCs and carries the messages; the
 * writer tells it which PCs to dial, and runs sync over the connections.
 */
import type { Port } from '@corvessa/shell/child'
import type { SyncNodeOptions, SyncSession } from '@corvessa/sync'
import { type LanToWriter, MAX_MESSAGE_BYTES, type WriterToLan } from '../../shared/lan-port.ts'
import type { LanRole } from '../clock/device-clock.ts'
import type { DeviceSync } from './device-sync.ts'
import { type Dial, type LanConnection, openLanSync } from './lan-sync.ts'
import { openOwnProofs } from './own-proofs.ts'
import { openWaits, steadyClock } from './waits.ts'

export interface WriterLanOptions {
  deviceId: string
  pharmacyId: string
  sync: DeviceSync
  port: Port<WriterToLan, LanToWriter>
  mainPc(): string | null
  onRole(role: LanRole): void
  onHub(hub: string | null): void
  clock?: SyncNodeOptions['clock']
}

const REPORT_EVERY_MS = 60_000
const TIME_ASK_FIRST_MS = 2000
const TIME_ASK_EVERY_MS = 30_000
/** A PC that has found no other by then is alone. */
export const ALONE_AFTER_MS = 20_000

type Hearing = { [T in LanToWriter['t']]: (message: LanToWriter & { t: T }) => void }

export type WriterLan = ReturnType<typeof openWriterLan>

export const openWriterLan = (options: WriterLanOptions) => {
  const { deviceId, pharmacyId, sync, port, mainPc, onRole, onHub, clock = steadyClock } = options
  const { node, keys, signer } = sync
  const waits = openWaits(clock)
  const signProof = openOwnProofs({ deviceId, pharmacyId, signer, now: clock.now })
  const sessions = new Map<number, { node: string; session: SyncSession; connection: LanConnection }>()
  const dials = new Map<number, Dial>()
  let lastDial = 0
  let isReachable = true
  let isDecided = false

  let cancelAsk = () => {}
  const askTimeIn = (ms: number): void => {
    cancelAsk()
    cancelAsk = waits.after(ms, () => {
      const hub = lan.currentHub()
      if (hub === null || hub === deviceId) return
      // The session may not have got that far yet: then it is asked again soon.
      askTimeIn(node.askTime(hub) ? TIME_ASK_EVERY_MS : TIME_ASK_FIRST_MS)
    })
  }

  const hubChosen = (hub: string | null): void => {
    onHub(hub)
    if (hub === null) onRole('alone')
    else onRole(hub === deviceId ? 'hub' : 'follower')
    askTimeIn(TIME_ASK_FIRST_MS)
  }

  const lan = openLanSync({
    self: deviceId,
    clock,
    dial: (wanted, ends) => {
      lastDial++
      dials.set(lastDial, ends)
      port.post({ t: 'dial', dial: lastDial, node: wanted })
    },
    open: (connection, peer) => node.open(connection, { node: peer }),
    mainPc,
    eligible: peer => keys.mayProve(peer),
    sessions: () => [...sessions.values()].map(session => session.node),
    reachable: () => isReachable,
    onHub: hubChosen,
  })

  /** From here on nothing of the connection is heard or sent, whichever side closed it. */
  const forget = (conn: number): void => {
    const ended = sessions.get(conn)
    sessions.delete(conn)
    ended?.session.closed()
  }

  const connectionOf = (conn: number): LanConnection => ({
    send: text => port.post({ t: 'send', conn, text }),
    close: reason => {
      port.post({ t: 'close', conn, reason })
      forget(conn)
    },
    limit: { bytes: MAX_MESSAGE_BYTES },
  })

  const mayMeet = (peer: string): boolean => peer !== 'cloud' && peer !== deviceId && keys.mayProve(peer)

  const hear: Hearing = {
    listening: ({ on, decided }) => {
      isReachable = on
      if (decided && !isDecided) {
        isDecided = true
        waits.after(ALONE_AFTER_MS, () => {
          if (lan.currentHub() === null) onRole('alone')
        })
      }
      lan.changed()
    },
    found: message => lan.found(message.node),
    lost: message => lan.lost(message.node),
    open: ({ conn, node: peer, dial }) => {
      const ends = dial === null ? undefined : dials.get(dial)
      if (dial !== null) dials.delete(dial)
      const connection = connectionOf(conn)
      if (!mayMeet(peer)) {
        connection.close('notThePeer')
        ends?.failed()
        return
      }
      const session = ends ? ends.opened(connection) : node.open(connection, { node: peer })
      if (session) sessions.set(conn, { node: peer, session, connection })
      lan.changed()
      if (peer === lan.currentHub()) askTimeIn(TIME_ASK_FIRST_MS)
    },
    dialFailed: ({ dial }) => {
      const ends = dials.get(dial)
      dials.delete(dial)
      ends?.failed()
    },
    message: async ({ conn, text }) => {
      const open = sessions.get(conn)
      if (!open) return
      await open.session.receive(text)
      if (sessions.has(conn)) port.post({ t: 'handled', conn })
    },
    closed: ({ conn }) => {
      forget(conn)
      lan.changed()
    },
    sign: ({ id, text }) => port.post({ t: 'signed', id, signature: signProof(text) }),
  }

  waits.every(REPORT_EVERY_MS, () => void node.report())
  /** When the LAN process has ended: all its sessions end, and this PC is alone. */
  const end = (): void => {
    lan.stop()
    waits.cancelAll()
    for (const { connection } of [...sessions.values()]) connection.close('stopped')
    dials.clear()
  }
  port.listen(message => {
    const take: (message: never) => void = hear[message.t]
    take(message as never)
  }, end)

  return {
    mainPcChanged: lan.changed,

    /** A PC that was retired loses its sessions at once. */
    keysChanged: (): void => {
      for (const { node: peer, connection } of [...sessions.values()]) {
        if (!mayMeet(peer)) connection.close('notThePeer')
      }
      lan.changed()
    },

    close: async (): Promise<void> => {
      end()
      port.close()
      await node.idle()
    },
  }
}
