/** The LAN process: it finds the pharmacy's other PCs, and speaks with them. It has no records, and no signing key. */
import { joinMain, type Port } from '@corvessa/shell/child'
import type { FromLan, LanOpenMessage, ToLan } from '../shared/lan-messages.ts'
import type { LanToWriter, WriterToLan } from '../shared/lan-port.ts'
import { type Gate, openGate } from './gate.ts'

/** What main says while the gate opens is taken in its order once it is open. */
const opened = Promise.withResolvers<Gate>()

const open = async (message: LanOpenMessage, writer: Port<LanToWriter, WriterToLan>): Promise<void> => {
  try {
    const gate = await openGate({
      ...message,
      writer,
      onProven: proven => main.post({ type: 'proven', proven }),
      onKeysWanted: () => main.post({ type: 'keysWanted' }),
    })
    opened.resolve(gate)
    main.post({ type: 'ready', port: gate.port() })
  } catch (error) {
    console.error("lan: couldn't start", error)
    main.post({ type: 'failed', message: error instanceof Error ? error.message : String(error) })
    void main.exit(1)
  }
}

/** A PC that can't be reached though it should be is started again by main. */
const listen = async (on: boolean): Promise<void> => {
  try {
    await (await opened.promise).setListening(on)
  } catch (error) {
    console.error("lan: couldn't change whether other PCs reach this one", error)
    void main.exit(1)
  }
}

const main = joinMain<FromLan, ToLan>({
  onMessage: (message, port) => {
    switch (message.type) {
      case 'open':
        if (port) void open(message, port)
        break
      case 'keys':
        void opened.promise.then(gate => gate.keysChanged(message.keys, message.version))
        break
      case 'listening':
        void listen(message.on)
    }
  },
  onMainGone: () => {},
})
