import type { PageShell, Port } from './page.ts'
import type { WireEnd, wire } from './wire.ts'

/**
 * The page's side of the shell, begun in every load before the page's own scripts. It is sent as source text: it uses
 * nothing from outside itself but types. Nothing of it is left in `window`, so page scripts reach only what the
 * program's own bridge script (`program`) puts there.
 */
export const bridge = (
  { encode, decode, split, joiner, parse, openEnd }: ReturnType<typeof wire>,
  program: (shell: PageShell) => void,
) => {
  const binding: (part: string) => void = Reflect.get(window, 'shellSend')
  Reflect.deleteProperty(window, 'shellSend')
  if (window !== window.top) return
  const send = (text: string) => {
    for (const part of split(text)) binding(part)
  }

  const calls = new Map<number, { resolve(answer: unknown): void; reject(reason: Error): void }>()
  const ends = new Map<number, WireEnd>()
  const named = new Map<string, { promise: Promise<Port>; resolve(port: Port): void }>()
  const portNamed = (name: string) => {
    const known = named.get(name)
    if (known) return known
    let resolve: (port: Port) => void = () => {}
    // Without `Promise.withResolvers`, which some browsers lack that have all the rest.
    const promise = new Promise<Port>(found => {
      resolve = found
    })
    const awaited = { promise, resolve }
    named.set(name, awaited)
    return awaited
  }
  let lastCall = 0

  const take = (kind: string, id: number, text: string) => {
    if (kind === 'open') {
      const end = openEnd(sent => send(sent === null ? `close ${id} ` : `message ${id} ${sent}`))
      ends.set(id, end)
      portNamed(text).resolve(end.port)
    } else if (kind === 'message') ends.get(id)?.receive(text)
    else if (kind === 'close') {
      ends.get(id)?.receive(null)
      ends.delete(id)
    } else {
      const call = calls.get(id)
      calls.delete(id)
      if (kind === 'answer') call?.resolve(decode(text))
      else call?.reject(new Error(text))
    }
  }
  const receive = joiner(text => {
    try {
      take(...parse(text))
    } catch (error) {
      reportError(error) // main calls this function, so nobody else would see it
    }
  })
  // Main is told what is logged to the page's console. So it gets this function without a global name that page scripts could
  // use.
  console.debug(receive)

  program({
    call: (name, question) =>
      new Promise((resolve, reject) => {
        const id = ++lastCall
        calls.set(id, { resolve, reject })
        send(`call ${id} ${encode([name, question])}`)
      }),
    port: name => portNamed(name).promise,
  })
}
