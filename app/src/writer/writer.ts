/** The process that alone opens the pharmacy's records. Main starts it once in a run, and the page asks it over ports. */
import { joinMain, type Port } from '@corvessa/shell/child'
import type { FromWriter, OpenMessage, ToWriter } from '../shared/writer-messages.ts'
import { openWriter, type Writer } from './open-writer.ts'

let writer: Writer | null = null

const open = async (message: OpenMessage) => {
  try {
    writer = await openWriter(message)
    main.post({ type: 'ready', firstSetup: 'none' })
  } catch (error) {
    console.error('writer: could not open the database', error)
    main.post({ type: 'failed', message: String(error) })
  }
}

const close = async () => {
  await writer?.close()
  writer = null
}

const connect = (port: Port) => {
  port.listen(async (request: unknown) => {
    port.post(await writer?.answer(request))
  })
}

const main = joinMain<FromWriter, ToWriter>({
  onMessage: (message, port) => {
    if (message.type === 'open') void open(message)
    else if (message.type === 'connect' && port) connect(port)
    else if (message.type === 'close') void close().then(() => main.exit(0))
  },
  onMainGone: close,
})
