/**
 * Takes the connections of the pharmacy's other PCs, on a network that anybody may have joined. Whoever asks for more
 * than a PC needs is refused; when all places are taken, a stranger who has waited longest makes room. An address at
 * which one of the pharmacy's PCs has proved itself is never cut off for another.
 */
import { createServer, type IncomingMessage, type Server } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import { ReconnectLimit } from '@corvessa/sync'
import { type WebSocket, WebSocketServer } from 'ws'
import { type ChannelOptions, type Connection, HANDSHAKE_WITHIN_MS, SecureChannel, type Session } from './channel.ts'
import { attach, keepAlive, webSocketOptions, wireOf } from './connection.ts'

/**
 * Handshakes under way at once, from all addresses together.
 */
const MAX_HANDSHAKES = 8
const HANDSHAKES_AT_ONCE_PER_ADDRESS = 2
const HANDSHAKES_PER_ADDRESS = 30
const MAX_SESSIONS = 49
/**
 * Places that only proved addresses may take: of 8 + 49 + 8 = 65 connections, others get in up to
 * 57.
 */
const CONNECTIONS_KEPT_FOR_PROVEN = 8
const MAX_CONNECTIONS = MAX_HANDSHAKES + MAX_SESSIONS + CONNECTIONS_KEPT_FOR_PROVEN
/**
 * Counts all connections of an address, whether they wait, shake hands or hold a session.
 */
const MAX_CONNECTIONS_PER_ADDRESS = 4

/**
 * Written straight to the socket, as a refused connection may not have sent any request that could
 * be answered.
 */
const REFUSED = 'HTTP/1.1 503 Service Unavailable\r\nConnection: close\r\nContent-Length: 0\r\n\r\n'
const REFUSED_WITHIN_MS = 200

export interface ListenerOptions extends Pick<ChannelOptions, 'identity' | 'check'> {
  host: string
  /** Any free one is taken when this is busy. */
  port: number
  /** In milliseconds; it never goes back. */
  now(): number
  /** The addresses at which the pharmacy's PCs proved themselves. */
  proven: { has(address: string): boolean; add(address: string): void }
  /** A PC has dialled in from this address and proved itself. */
  open(connection: Connection, peer: { node: string; address: string }): Session
}

/**
 * One that asked for a WebSocket and hasn't yet proved itself, failed or closed.
 */
interface Handshake {
  address: string
  cut(): void
}

/**
 * A connection moves from waiting to handshakes to sessions, and connections counts it until its
 * socket closes. Only the first two stages can be pushed out by a newcomer, and only at addresses
 * that haven't proved themselves.
 */
export class LanListener {
  private readonly options: ListenerOptions
  private readonly server: Server
  private readonly webSockets = new WebSocketServer({ noServer: true, ...webSocketOptions })
  private readonly connections = new Map<string, number>()
  /** Connections that haven't asked for a WebSocket yet, the oldest first. */
  private readonly waiting = new Map<Duplex, string>()
  /** Oldest first. */
  private readonly handshakes = new Set<Handshake>()
  /**
   * By the PC's node, not by its address.
   */
  private readonly sessions = new Map<string, Connection>()
  private readonly byAddress: ReconnectLimit
  private readonly byDevice: ReconnectLimit
  private closing = false

  constructor(options: ListenerOptions) {
    this.options = options
    this.byAddress = new ReconnectLimit(options.now, { limit: HANDSHAKES_PER_ADDRESS })
    this.byDevice = new ReconnectLimit(options.now)
    const within = { headersTimeout: HANDSHAKE_WITHIN_MS, requestTimeout: HANDSHAKE_WITHIN_MS }
    // Node looks for overdue requests only at this interval, so one may outlive its limit by about
    // a second.
    this.server = createServer({ ...within, connectionsCheckingInterval: 1_000 })
    this.server.timeout = HANDSHAKE_WITHIN_MS // for who says nothing at all
    this.server.on('connection', socket => this.connected(socket))
    this.server.on('upgrade', (request, socket, head) => this.upgrade(request, socket, head))
    // Only requests to upgrade are served here.
    this.server.on('request', ({ socket }) => socket.destroy())
    this.server.on('clientError', (_error, socket) => socket.destroy())
  }

  /** Answers the port. */
  async listen(): Promise<number> {
    const { host, port } = this.options
    const bind = (wanted: number) =>
      new Promise<number>((resolve, reject) => {
        // Taken off again once the port is bound, so that it listens for failures of this one
        // attempt.
        this.server.once('error', reject)
        this.server.listen(wanted, host, () => {
          this.server.off('error', reject)
          resolve((this.server.address() as AddressInfo).port)
        })
      })
    // A failed attempt at a fixed port is followed by one at any free port. If that fails too, or
    // 0 was asked for at first, listen rejects.
    const taken = await bind(port).catch(error => {
      if (port === 0) throw error
      return bind(0)
    })
    // From here on an error of the server would otherwise be thrown, as nothing else handles it.
    this.server.on('error', () => {})
    return taken
  }

  async close(): Promise<void> {
    // Set first, so that no upgrade gets through while the rest is being closed.
    this.closing = true
    const closed = [
      new Promise(resolve => this.server.close(resolve)),
      new Promise(resolve => this.webSockets.close(resolve)),
    ]
    // Closing the server only stops new connections and waits for the old ones. Sockets that were
    // upgraded aren't among those closeAllConnections ends, so handshakes and WebSockets are cut
    // here by hand.
    for (const { cut } of this.handshakes) cut()
    for (const socket of this.webSockets.clients) socket.terminate()
    this.server.closeAllConnections()
    await Promise.all(closed)
  }

  private connected(socket: Socket): void {
    const address = socket.remoteAddress
    // The socket is gone already, and has nothing to be counted under.
    if (address === undefined) return void socket.destroy()
    const { proven } = this.options
    const here = (this.connections.get(address) ?? 0) + 1
    this.connections.set(address, here)
    socket.on('error', () => socket.destroy())
    // Set up before anything is refused, so refused connections are counted until they close, and
    // then taken off too.
    socket.once('close', () => {
      this.waiting.delete(socket)
      const left = (this.connections.get(address) ?? 1) - 1
      if (left > 0) this.connections.set(address, left)
      else this.connections.delete(address)
    })
    keepAlive(socket)
    if (here > MAX_CONNECTIONS_PER_ADDRESS) return void refuse(socket)
    const most = proven.has(address) ? MAX_CONNECTIONS : MAX_CONNECTIONS - CONNECTIONS_KEPT_FOR_PROVEN
    // Includes the new connection, which was counted above.
    const open = this.connections.values().reduce((sum, count) => sum + count, 0)
    // The 58th from an address that isn't proved gets in only if an older stranger can be pushed
    // out. The newcomer isn't in waiting yet, so it can't be chosen itself.
    if (open > most && !this.pushOutOne()) return void refuse(socket)
    this.waiting.set(socket, address)
  }

  /**
   * Looks only at those that haven't asked for a WebSocket. A Map keeps the order of insertion, so
   * the first match is the oldest.
   */
  private pushOutOne(): boolean {
    const oldest = this.waiting.entries().find(([, address]) => !this.options.proven.has(address))
    if (!oldest) return false
    this.waiting.delete(oldest[0])
    oldest[0].destroy()
    return true
  }

  private upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const address = this.waiting.get(socket)
    if (address === undefined) return void socket.destroy() // it is being refused already
    // From here on it counts as a handshake, and pushOutOne can't choose it.
    this.waiting.delete(socket)
    const atOnce = this.handshakes.values().filter(handshake => handshake.address === address)
    // The order matters: makeRoom cuts somebody off, so it comes last, when nothing else speaks
    // against the newcomer.
    const allowed =
      !this.closing &&
      [...atOnce].length < HANDSHAKES_AT_ONCE_PER_ADDRESS &&
      this.byAddress.allow(address) &&
      this.makeRoom()
    if (!allowed) return void refuse(socket)
    const handshake = {
      address,
      cut: () => {
        // Taken out at once and not only when the socket reports its closing, so its place is free
        // for whoever made it go.
        this.handshakes.delete(handshake)
        socket.destroy()
      },
    }
    this.handshakes.add(handshake)
    socket.once('close', () => this.handshakes.delete(handshake))
    this.webSockets.handleUpgrade(request, socket, head, webSocket => this.accept(webSocket, handshake))
  }

  private makeRoom(): boolean {
    if (this.handshakes.size < MAX_HANDSHAKES) return true
    const oldest = this.handshakes.values().find(({ address }) => !this.options.proven.has(address))
    oldest?.cut()
    // False when all eight belong to proved addresses: then the newcomer is refused, and nobody is
    // cut.
    return oldest !== undefined
  }

  private accept(socket: WebSocket, handshake: Handshake): void {
    const { identity, check } = this.options
    // A PC that has a session may open another even when all 49 are taken, since it replaces its
    // own. The limit per device is asked only when there is a place.
    const admit = (node: string) =>
      (this.sessions.has(node) || this.sessions.size < MAX_SESSIONS) && this.byDevice.allow(node)
    const channel = new SecureChannel(
      wireOf(socket),
      { identity, check, hub: null, admit },
      {
        established: (node, connection) => {
          // Frees the place for the next handshake, and puts this connection out of makeRoom's
          // reach.
          this.handshakes.delete(handshake)
          return this.establish(node, connection, handshake.address)
        },
        failed: () => this.handshakes.delete(handshake),
      },
    )
    attach(socket, channel)
  }

  /** A PC has one session here: the last that it opened. */
  private establish(node: string, connection: Connection, address: string): Session {
    this.options.proven.add(address)
    // The old session ends before the new one is opened, so whoever listens hears "closed" first.
    this.sessions.get(node)?.close('replaced')
    this.sessions.set(node, connection)
    const session = this.options.open(connection, { node, address })
    return {
      receive: text => session.receive(text),
      closed: () => {
        // A replaced connection may report its closing after the new one took its place, and must
        // not remove that one.
        if (this.sessions.get(node) === connection) this.sessions.delete(node)
        session.closed()
      },
    }
  }
}

const refuse = (socket: Duplex): void => {
  // Destroyed once the answer is written. The timer is for a caller who doesn't take it, and unref
  // keeps it from holding the process open.
  socket.end(REFUSED, () => socket.destroy())
  setTimeout(() => socket.destroy(), REFUSED_WITHIN_MS).unref()
}
