import type { PageShell } from '@corvessa/shell/page'
import type { DEVICE_SETUP, WRITER_PORT } from '../shared/channels.ts'
import type { DeviceBridge, DeviceCall, LanCall } from '../shared/device-setup.ts'
import type { NumberedAnswer, WriterAnswer, WriterBridge, WriterRequest } from '../shared/writer-requests.ts'

/**
 * Gives the page its two objects, `corvessaWriter` and `corvessaDevice`, at every load and before its own scripts. It is
 * sent to the page as source text, so it uses nothing from outside itself but types.
 */
export const pageBridge = (shell: PageShell): void => {
  const writerPort: typeof WRITER_PORT = 'corvessa:writer-port'
  const deviceSetup: typeof DEVICE_SETUP = 'corvessa:device-setup'
  type Numbered = WriterRequest & { id: number }

  /** None until main hands it over, and none again once the writer has gone. */
  let post: ((request: Numbered) => void) | null = null
  let queue: Numbered[] = []
  const waiting = new Map<number, (answer: WriterAnswer<never>) => void>()
  let lastId = 0

  const answer = (id: number | undefined, given: WriterAnswer<unknown>) => {
    const caller = id === undefined ? undefined : waiting.get(id)
    if (id !== undefined) waiting.delete(id)
    caller?.(given as WriterAnswer<never>) // the caller knows what its request gives
  }
  const fail = (id: number, message: string) => answer(id, { ok: false, error: { code: 'internal', message } })
  const send = (request: Numbered) => {
    if (!post) {
      queue.push(request)
      return
    }
    try {
      post(request)
    } catch (error) {
      fail(request.id, String(error)) // it holds what no message can carry
    }
  }

  void shell.port<Numbered, NumberedAnswer>(writerPort).then(port => {
    post = port.post
    port.listen(
      ({ id, ...given }) => answer(id, given),
      () => {
        post = null
        for (const id of [...waiting.keys()]) fail(id, 'The writer went away.')
      },
    )
    const queued = queue
    queue = []
    for (const request of queued) send(request)
  })

  const writer: WriterBridge = {
    call: request =>
      new Promise(resolve => {
        const id = ++lastId
        waiting.set(id, resolve)
        send({ ...request, id })
      }),
  }
  // Main answers what the call asks for.
  const device: DeviceBridge = { call: (call: DeviceCall | LanCall) => shell.call(deviceSetup, call) as Promise<never> }

  for (const [name, value] of Object.entries({ corvessaWriter: writer, corvessaDevice: device }))
    Object.defineProperty(window, name, { value: Object.freeze(value) })
}
