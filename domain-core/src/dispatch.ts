import { isTooDeep } from './vocabulary/checks.ts'
import { DomainError } from './vocabulary/refusal.ts'

/**
 * Commands and queries are plain records whose `type` names the operation: `core.query({ type: 'sale', saleId })`. The handlers
 * of all capabilities are merged into one table, from which the types follow: a wrong field doesn't compile.
 */
export type Handlers = Readonly<Record<string, (record: never) => Promise<unknown>>>

export type Operation<T extends Handlers, K extends keyof T> = { readonly type: K } & (Parameters<T[K]> extends [
  infer R,
]
  ? R
  : unknown)

export type Dispatch<T extends Handlers> = <K extends keyof T>(
  record: Operation<T, K>,
) => Promise<Awaited<ReturnType<T[K]>>>

export const dispatcher = <T extends Handlers>(what: 'command' | 'query', handlers: T): Dispatch<T> => {
  // A Map, since a record would also answer to the names that every object has, such as "toString".
  const byName = new Map<unknown, (record: never) => Promise<unknown>>(Object.entries(handlers))
  const code = what === 'command' ? 'unknownCommand' : 'unknownQuery'
  return async <K extends keyof T>(record: Operation<T, K>): Promise<Awaited<ReturnType<T[K]>>> => {
    const given: unknown = (record as { type?: unknown } | null | undefined)?.type
    const type = typeof given === 'string' ? given : undefined
    const handler = byName.get(type)
    if (!handler) throw new DomainError(code, `There is no ${what} "${type}".`)
    if (isTooDeep(record)) throw new DomainError(code, `There is no ${what} "${type}" that is nested so deep.`)
    return (await handler(record as never)) as Awaited<ReturnType<T[K]>>
  }
}
