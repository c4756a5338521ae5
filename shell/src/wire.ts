import type { Port } from './port.ts'

/**
 * One end of a channel, as the shell has it: the port that the program gets, and the function that passes messages to it.
 */
export interface WireEnd {
  port: Port
  /** A message's text, or null: the other end has closed. */
  receive(text: string | null): void
}

/** Bytes as text and back, for which Node.js and the browser each have their own way. */
export interface BytesAsText {
  toBase64(bytes: Uint8Array): string
  fromBase64(text: string): Uint8Array
}

/**
 * How messages become text and back, the same in the page, in main and in the children. The page gets this function as
 * source text: it uses nothing from outside itself but types.
 */
export const wire = ({ toBase64, fromBase64 }: BytesAsText) => {
  const bytesKey = '$bytes'

  /** Whether a value has bytes in it. Throws for a value that JSON would change without a word. */
  const hasBytes = (value: unknown): boolean => {
    if (typeof value !== 'object' || value === null) return false
    if (value instanceof Uint8Array) return true
    let found = false
    if (Array.isArray(value)) {
      for (const item of value) if (hasBytes(item)) found = true
      return found
    }
    const kind = Object.getPrototypeOf(value)
    if (kind !== null && Object.getPrototypeOf(kind) !== null)
      throw new TypeError(`A message carries plain records, not a ${value.constructor.name}`)
    if (bytesKey in value) throw new TypeError(`A message has no member named ${bytesKey}`)
    for (const item of Object.values(value)) if (hasBytes(item)) found = true
    return found
  }

  /** JSON, with bytes as {"$bytes": base64}. */
  const encode = (value: unknown): string => {
    if (!hasBytes(value)) return JSON.stringify(value) ?? 'null' // a replacer makes it several times slower
    return JSON.stringify(value, function (this: Record<string, unknown>, key, item) {
      const raw = this[key] // a Buffer has turned itself into something else in `item`
      return raw instanceof Uint8Array ? { [bytesKey]: toBase64(raw) } : item
    })
  }
  const decode = (text: string): unknown =>
    text.includes(bytesKey)
      ? JSON.parse(text, (_, item) => (typeof item?.[bytesKey] === 'string' ? fromBase64(item[bytesKey]) : item))
      : JSON.parse(text)

  /** Logs neither what was in the message nor why it can't be read: both may tell a PIN. */
  const drop = () => console.error("A message that can't be read was dropped")

  /** Passes on the message in a text. A text that has none, as a hostile page script may send, is dropped. */
  const read = (text: string, take: (message: unknown) => void) => {
    let message: unknown
    try {
      message = decode(text)
    } catch {
      drop()
      return
    }
    take(message)
  }

  /** The browser takes a long text faster in parts. "+" begins a part that has a successor, "." the last one. */
  const split = (text: string): string[] => {
    const parts: string[] = []
    let at = 0
    while (at + 100_000 < text.length) {
      let end = at + 100_000
      if ((text.charCodeAt(end - 1) & 0xfc00) === 0xd800) end-- // never between the halves of a character
      parts.push(`+${text.slice(at, end)}`)
      at = end
    }
    parts.push(`.${text.slice(at)}`)
    return parts
  }
  const joiner = (whole: (text: string) => void, longest = Number.POSITIVE_INFINITY) => {
    let begun = ''
    let length = 0
    return (part: string) => {
      length += part.length
      const fits = length <= longest
      if (fits) begun += part.slice(1)
      if (part[0] === '+') return
      const text = begun
      begun = ''
      length = 0
      if (fits) whole(text)
      else drop()
    }
  }

  /** "kind id rest": how the page and main address their texts. */
  const parse = (text: string): [kind: string, id: number, rest: string] => {
    const first = text.indexOf(' ')
    const second = text.indexOf(' ', first + 1)
    return [text.slice(0, first), Number(text.slice(first + 1, second)), text.slice(second + 1)]
  }

  /** `send` takes each message's text, and null when the program closes the port. */
  const openEnd = (send: (text: string | null) => void): WireEnd => {
    const waiting: (string | null)[] = []
    let taker: ((text: string | null) => void) | null = null
    let open = true
    const deliver = () => {
      while (taker && waiting.length > 0) taker(waiting.shift() ?? null)
    }
    return {
      port: {
        post: message => {
          if (open) send(encode(message))
        },
        listen: (take, closed) => {
          // see `Port`: nothing checks the type
          taker = text => (text === null ? closed?.() : read(text, message => take(message as never)))
          deliver()
        },
        close: () => {
          if (open) send(null)
          open = false
          taker = () => {}
          deliver()
        },
      },
      receive: text => {
        if (text === null) open = false
        waiting.push(text)
        deliver()
      },
    }
  }

  return { encode, decode, read, split, joiner, parse, openEnd }
}

export const nodeWire = () =>
  wire({
    toBase64: bytes => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
    fromBase64: text => new Uint8Array(Buffer.from(text, 'base64')),
  })
