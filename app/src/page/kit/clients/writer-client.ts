import type { Core } from '@corvessa/domain-core'
import type { HardwareAnswer, HardwareRequest, HardwareRequestOf, HardwareType } from '../../../shared/hardware.ts'
import type {
  OpeningImportAnswer,
  OpeningImportRequest,
  OpeningImportRequestOf,
  OpeningImportType,
} from '../../../shared/opening-import.ts'
import type { FileSaved, RequestKind, RequestOf, WriterRequest, WriterResult } from '../../../shared/writer-requests.ts'
import './bridges.ts'

/** The writer refused. The code says why to the program, the message to a developer; people get `errorMessage`. */
class CounterError extends Error {
  override readonly name = 'CounterError'
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

export const errorCodeOf = (error: unknown): string => (error instanceof CounterError ? error.code : 'internal')

const callWriter = async <Result>(request: WriterRequest): Promise<Result> => {
  const answer = await globalThis.corvessaWriter.call<Result>(request)
  if (answer.ok) return answer.result
  throw new CounterError(answer.error.code, answer.error.message)
}

/** The kinds of request that need nothing but their name. */
type PlainKind = { [Kind in RequestKind]: { kind: Kind } extends RequestOf<Kind> ? Kind : never }[RequestKind]

const plain =
  <Kind extends PlainKind>(kind: Kind) =>
  (): Promise<WriterResult<Kind>> =>
    callWriter({ kind })

const execute: Core['execute'] = command => callWriter({ kind: 'execute', command })

/** The questions of screens that aren't answered yet. */
const underWay = new Set<Promise<unknown>>()

const query: Core['query'] = asked => {
  const answer = callWriter<never>({ kind: 'query', query: asked })
  underWay.add(answer)
  const landed = () => void underWay.delete(answer)
  answer.then(landed, landed)
  return answer
}

/** Waits until the screen that is being opened has asked its questions, and has the answers. */
const quiet = async (): Promise<void> => {
  await new Promise(resolve => setTimeout(resolve))
  while (underWay.size > 0) await Promise.allSettled(underWay)
}

/** A question that no screen waits for: the questions of all screens go first. */
const queryLast: Core['query'] = asked => quiet().then(() => callWriter<never>({ kind: 'query', query: asked }))

type QueryName = Parameters<typeof query>[0]['type']
/** `AnswerOf<'patients'>` is what that query answers; `RowOf<'patients'>` is one row of it. */
export type AnswerOf<Name extends QueryName> = Awaited<ReturnType<typeof query<Name>>>
export type RowOf<Name extends QueryName> =
  AnswerOf<Name> extends { rows: readonly (infer Row)[] } | readonly (infer Row)[] ? Row : never

type QuestionOf<Name extends QueryName> = Parameters<typeof query<Name>>[0]

/** A field that the query doesn't know, as a filter that it would not apply, doesn't compile, also where it is spread. */
type ExactQuery = <Name extends QueryName, Asked>(
  asked: { type: Name } & QuestionOf<Name> & Asked & { [Field in Exclude<keyof Asked, keyof QuestionOf<Name>>]: never },
) => Promise<AnswerOf<Name>>

type CommandName = Parameters<typeof execute>[0]['type']
type CommandOf<Name extends CommandName> = Parameters<typeof execute<Name>>[0]

/** `Executed<'signIn'>` is what that command answers. */
export type Executed<Name extends CommandName> = Awaited<ReturnType<typeof execute<Name>>>

/** The same for what a form sends: a field that the command doesn't know would be lost. */
type ExactExecute = <Name extends CommandName, Asked>(
  asked: { type: Name } & CommandOf<Name> & Asked & { [Field in Exclude<keyof Asked, keyof CommandOf<Name>>]: never },
) => Promise<Executed<Name>>

/** The type of the answer follows from the request's type. */
const hardware = <Type extends HardwareType>(request: HardwareRequestOf<Type>): Promise<HardwareAnswer<Type>> =>
  callWriter({ kind: 'hardware', request: request as HardwareRequest })

const openingImport = <Type extends OpeningImportType>(
  request: OpeningImportRequestOf<Type>,
): Promise<OpeningImportAnswer<Type>> => callWriter({ kind: 'import', request: request as OpeningImportRequest })

/** One operation for each kind of request that the writer takes; a refusal is thrown, never answered. */
export const writerClient = {
  execute: execute as ExactExecute,
  query: query as ExactQuery,
  queryLast: queryLast as ExactQuery,
  hardware,
  openingImport,
  draft: (request: RequestOf<'draft'>['request']): Promise<unknown> => callWriter({ kind: 'draft', request }),
  taxExport: (request: RequestOf<'taxExport'>['request']): Promise<FileSaved> =>
    callWriter({ kind: 'taxExport', request }),
  analyticsExport: (request: RequestOf<'analyticsExport'>['request']): Promise<FileSaved> =>
    callWriter({ kind: 'analyticsExport', request }),
  saleStart: plain('saleStart'),
  pcs: plain('pcs'),
  reportPc: (report: RequestOf<'reportPc'>['report']): Promise<WriterResult<'reportPc'>> =>
    callWriter({ kind: 'reportPc', report }),
  joining: plain('joining'),
  arriving: plain('arriving'),
  ownChain: plain('ownChain'),
  ownChainConnect: plain('ownChainConnect'),
  ownRetirement: plain('ownRetirement'),
  replacing: plain('replacing'),
  replaceNow: plain('replaceNow'),
  heldEntries: plain('heldEntries'),
  update: plain('update'),
  updateNow: plain('updateNow'),
  backup: plain('backup'),
  backupConnect: plain('backupConnect'),
  backupExport: plain('backupExport'),
  recovery: plain('recovery'),
  recover: (source: RequestOf<'recover'>['source']): Promise<WriterResult<'recover'>> =>
    callWriter({ kind: 'recover', source }),
  time: plain('time'),
}
