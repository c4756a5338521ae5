/**
 * What main and the page say to each other. Every load of the page is a conversation of its own:
 *
 * 1. The bridge speaks first, by handing over the function that takes main's texts.
 * 2. Main then answers the page's calls and passes on what is posted on its ports, whole texts cut into parts.
 * 3. The next load, a crash or the window's end closes all ports of the load.
 *
 * Only the top frame of the private address is heard, and nothing that a page script writes to its console later. A hostile
 * script there can pretend to be the bridge. So nothing that the page says is believed, and nothing that it sends may end a
 * process.
 */
import { bridge } from './bridge.ts'
import type { Cdp, Send } from './cdp.ts'
import type { Channels, Holder } from './channels.ts'
import type { ChannelEnd, WindowOptions } from './desktop.ts'
import { pageOrigin } from './page-files.ts'
import { nodeWire, wire } from './wire.ts'

const { encode, read, split, joiner, parse } = nodeWire()

/** The longest text that is taken from the page, in UTF-16 units. It is many times what our own page sends. */
const longestMessage = 2 ** 26

/** What the page runs first in every load. */
export const bridgeSource = (program: WindowOptions['bridge']): string => {
  const browserBytes = '{ toBase64: bytes => bytes.toBase64(), fromBase64: text => Uint8Array.fromBase64(text) }'
  return `if (location.origin === '${pageOrigin}') (${bridge})((${wire})(${browserBytes}), ${program})`
}

interface Load extends Holder {
  context: number
  hear(part: string): void
  tell(kind: string, id: number, text: string): void
}

export interface PageLinkOptions {
  cdp: Cdp
  page: Send
  frame: string
  channels: Channels
  calls: WindowOptions['calls']
  /** Called when a load of the page has begun, and takes its ports. */
  onLoad(): void
}

export const openPageLink = ({ cdp, page, frame, channels, calls, onLoad }: PageLinkOptions) => {
  const newContexts = new Set<number>()
  let load: Load | null = null

  const endLoad = () => {
    if (load) channels.drop(load)
    load = null
  }

  const answer = async ({ tell }: Load, id: number, asked: unknown) => {
    try {
      const [name, question]: unknown[] = Array.isArray(asked) ? asked : []
      const call = typeof name === 'string' && Object.hasOwn(calls, name) ? calls[name] : undefined
      if (!call) throw new Error(`Main has no call named ${name}`)
      tell('answer', id, encode(await call(question)))
    } catch (error) {
      tell('error', id, error instanceof Error ? error.message : String(error))
    }
  }

  const beginLoad = (context: number, receiver: string) => {
    endLoad()
    const tell = (kind: string, id: number, text: string) => {
      for (const part of split(`${kind} ${id} ${text}`))
        page('Runtime.callFunctionOn', {
          objectId: receiver,
          functionDeclaration: 'function (part) { this(part) }',
          arguments: [{ value: part }],
        }).catch(() => {}) // the page has gone: its next load, or its end, is told by itself
    }
    const begun: Load = {
      context,
      tell,
      hear: joiner(text => {
        const [kind, id, rest] = parse(text)
        if (kind === 'message') channels.relay(begun, id, rest)
        else if (kind === 'close') channels.relay(begun, id, null)
        else read(rest, asked => void answer(begun, id, asked))
      }, longestMessage),
      deliver: (port, text) => (text === null ? tell('close', port, '') : tell('message', port, text)),
    }
    load = begun
    onLoad()
  }

  cdp.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.origin === pageOrigin && context.auxData.frameId === frame) newContexts.add(context.id)
  })
  cdp.on('Runtime.consoleAPICalled', ({ type, args, executionContextId }) => {
    const receiver = args[0]?.objectId
    if (type === 'debug' && receiver && newContexts.delete(executionContextId)) beginLoad(executionContextId, receiver)
  })
  cdp.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
    if (executionContextId === load?.context) load.hear(payload)
  })

  return {
    givePort: (name: string, end: ChannelEnd) => {
      const holder = load
      if (holder) channels.give(end, holder, port => holder.tell('open', port, name))
    },
    endLoad,
  }
}
