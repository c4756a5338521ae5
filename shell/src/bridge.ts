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
  const named = new Map<string, PromiseWithResolvers<Port>>()
  const portNamed = (name: string) => {
    const known = named.get(name) ?? Promise.withResolvers<Port>()
    named.set(name, known)
    return known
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
  // Main hears of the page's console, and so gets hold of this function without a name that page scripts could use.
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

  // The browser's own keys have no place in a program's window: new windows, history, printing, zoom, search. Added
  // anew at each key, this listener comes after all of the page's, which so find the key untouched.
  const browserKeys =
    /^ctrl\+(shift\+)?([bd-uw+=_0-]|delete)$|^(shift\+escape|alt\+(home|arrowleft|arrowright)|f(1|3|5|6|7|11|12))$/
  const keepFromBrowser = (event: KeyboardEvent) => {
    const held = `${event.ctrlKey ? 'ctrl+' : ''}${event.shiftKey ? 'shift+' : ''}${event.altKey ? 'alt+' : ''}`
    if (event.isTrusted && browserKeys.test(held + event.key.toLowerCase())) event.preventDefault()
  }
  const noZoom = (event: WheelEvent) => event.preventDefault()
  window.addEventListener(
    'keydown',
    event => {
      window.removeEventListener('keydown', keepFromBrowser)
      window.addEventListener('keydown', keepFromBrowser)
      if (event.key === 'Control') window.addEventListener('wheel', noZoom, { passive: false })
    },
    true,
  )
  window.addEventListener('keyup', event => {
    if (event.key === 'Control') window.removeEventListener('wheel', noZoom)
  })
  window.addEventListener('contextmenu', event => {
    if (!(event.target instanceof Element && event.target.closest('input, textarea'))) event.preventDefault()
  })
  // A file dropped on the window would take the page's place.
  for (const kind of ['dragover', 'drop']) window.addEventListener(kind, event => event.preventDefault())
}
