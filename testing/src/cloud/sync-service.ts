/*
 * Serves the WebSocket connections on which PCs sync with the cloud. The cloud opens with a
 * challenge, the PC answers with a proof and a nonce, and after a signed welcome its frames go to
 * a sync node shared by the connections of its pharmacy. `connected` holds the way to end the
 * current connection of a PC, which a newer connection or a retirement uses. The registered PCs
 * ask this service in turn who is connected and how much a PC says it has written.
 */
import {
  fragmentsOf,
  MAX_MESSAGE_CHARS,
  MAX_SYNC_FRAME_CHARS,
  MAX_WIRE_FRAME_BYTES,
  type MessageFromCloud,
  type MessageToCloud,
  Reassembly,
  SYNC_PATH,
  welcomeText,
  wireMessage,
} from '@corvessa/cloud'
import type { SyncNode, SyncSession } from '@corvessa/sync'
import { type WebSocket, WebSocketServer } from 'ws'
import type { Pharmacy } from './accounts.ts'
import { openCloudNode } from './cloud-node.ts'
import type { Http } from './http.ts'
import type { Proofs } from './proofs.ts'
import { Refused, refuse } from './refusal.ts'
import type { RegisteredPcs } from './registered-pcs.ts'
import { type CloudWord, timeOf } from './word.ts'

const TIME_ANSWER_EVERY_MS = 1000

export interface SyncServiceOptions {
  word: CloudWord
  proofs: Proofs
  pcs: RegisteredPcs
  http: Pick<Http, 'server'>
}

/** The cloud's side of the connections on which PCs sync. */
export const openSyncService = ({ word, proofs, pcs, http }: SyncServiceOptions) => {
  // Has no server of its own: the upgrade handler below passes it the connections from the shared
  // HTTP server.
  const webSockets = new WebSocketServer({ noServer: true, maxPayload: MAX_WIRE_FRAME_BYTES })
  const nodes = new Map<Pharmacy, SyncNode>()
  /** By each connected PC's id, the function that ends its connection and tells it the reason. */
  const connected = new Map<string, (reason: string) => void>()
  const service = {
    connected,
    /** Answers what a PC is sent in place of a message. Null keeps the message back. */
    says: (message: MessageFromCloud): MessageFromCloud | null => message,
  }

  // One node for each pharmacy, so that what one PC sends can reach the others connected to it.
  const nodeOf = (pharmacy: Pharmacy): SyncNode => {
    const node = nodes.get(pharmacy) ?? openCloudNode(pharmacy, pcs, word)
    nodes.set(pharmacy, node)
    return node
  }

  const connect = (socket: WebSocket): void => {
    const { challenge } = proofs.challenge()
    const reassembly = new Reassembly(MAX_MESSAGE_CHARS)
    let session: SyncSession | null = null
    let timeToldAt = 0

    const send = (message: MessageFromCloud): void => {
      // Looked up on the service at each send, so replacing `says` also affects connections that
      // are already open.
      const said = service.says(message)
      if (said) for (const fragment of fragmentsOf(wireMessage(said))) socket.send(fragment)
    }
    const end = (reason: string): void => {
      send({ k: 'refused', reason })
      socket.close()
    }

    const welcome = ({ proof, nonce }: MessageToCloud & { k: 'proof' }): SyncSession => {
      // The challenge belongs to this connection, so a proof made for another one doesn't count
      // here.
      if (proof.challenge !== challenge) refuse(401, 'notForUs')
      const { pharmacy, pc } = pcs.proven(proof, 'sync')
      const { deviceId } = pc
      const { pharmacyId } = pharmacy
      const cloudTime = timeOf(word)
      const { kid, t } = cloudTime
      // Signs over the PC's own nonce, so that the PC can tell this welcome from a recorded one.
      const sig = word.key.signed(welcomeText({ kid, challenge, nonce, pharmacyId, deviceId, t }))
      send({ k: 'welcome', deviceId, pharmacyId, cloudTime, sig })
      // A PC has one connection at a time. The older one is ended before its place in the map is
      // taken.
      connected.get(deviceId)?.('connectedAgain')
      connected.set(deviceId, end)
      const sendFrame = (frame: string) => send({ k: 'sync', cloudTime: timeOf(word), frame })
      const connection = { send: sendFrame, close: end, limit: { chars: MAX_SYNC_FRAME_CHARS } }
      const opened = nodeOf(pharmacy).open(connection, { node: deviceId })
      socket.once('close', () => {
        opened.closed()
        pc.lastSeenAt = word.now()
        // An older connection may close after a newer one has taken its place. Comparing with its
        // own `end` keeps it from removing the newer entry.
        if (connected.get(deviceId) === end) connected.delete(deviceId)
      })
      return opened
    }

    const receive = async (text: string): Promise<void> => {
      // The first line is the message as JSON, and what follows the line break is the sync frame.
      const headEnd = text.indexOf('\n')
      const message: MessageToCloud = JSON.parse(text.slice(0, headEnd))
      if (!session && message.k === 'proof') session = welcome(message)
      else if (session && message.k === 'timeAsk') {
        // Asks that come too soon get no answer: after one at 5000 ms, an ask at 5400 is dropped
        // and one at 6000 is answered.
        if (Date.now() - timeToldAt < TIME_ANSWER_EVERY_MS) return
        timeToldAt = Date.now()
        send({ k: 'time', n: message.n, cloudTime: timeOf(word) })
      } else if (session && message.k === 'sync') {
        // Stops reading from the socket while the session works on the frame, so that a fast
        // sender has to wait.
        socket.pause()
        await session.receive(text.slice(headEnd + 1))
        socket.resume()
      } else refuse(400, 'malformed')
    }

    socket.on('message', frame => {
      const text = reassembly.add(String(frame))
      if (reassembly.broken) end(reassembly.broken)
      if (text === null) return
      // A refusal gives the PC its own reason. Other errors are logged here, and the PC hears only
      // `malformed`.
      receive(text).catch(error => {
        if (!(error instanceof Refused)) console.error('cloud:', error)
        end(error instanceof Refused ? error.message : 'malformed')
      })
    })
    socket.on('error', () => socket.terminate())
    send({ k: 'challenge', challenge })
  }

  http.server.on('upgrade', (request, socket, head) => {
    if (request.url === SYNC_PATH) webSockets.handleUpgrade(request, socket, head, connect)
    else socket.destroy()
  })

  return Object.assign(service, {
    writtenBy: (pharmacy: Pharmacy, deviceId: string): number | null => {
      // Null says that there is no count, so `hasSentAll` falls back to the PC's report. A PC that
      // confirms nothing of its own counts as 0, which is a real answer.
      const said = nodes.get(pharmacy)?.confirmedBy(deviceId)
      return said ? (said.get(deviceId) ?? 0) : null
    },

    /** To be called when the pharmacy's PCs have changed. Ends the connections of retired ones. */
    keysChanged: (pharmacy: Pharmacy): void => {
      for (const { deviceId, retirement } of pharmacy.pcs) if (retirement) connected.get(deviceId)?.('retired')
      void nodes.get(pharmacy)?.keysChanged()
    },
  })
}
