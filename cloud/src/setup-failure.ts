/** The reasons why a request to the cloud can fail. The page has a text for each. */
import { isRecord, isText } from '@corvessa/domain-core/signed'

export interface SetupFailure {
  code: SetupFailureCode
  /** Only with "invalidForm": from a field of the form to what is wrong with it, as the cloud gave it. */
  problems?: Record<string, string>
  /** Only with "offline": by this PC's date the cloud can't prove who it is. */
  wrongDate?: true
}

export type SetupFailureCode =
  /** The cloud is out of reach. */
  | 'offline'
  /** Not allowed now, or not to this person: a sign-in that ended is refused too, and the owner signs in again. */
  | 'refused'
  | 'tooManyRequests'
  | 'invalidForm'
  | 'emailTaken'
  | 'wrongPassword'
  /** This owner has no pharmacy: said by this PC, not by the cloud. */
  | 'noPharmacy'
  /** There is no such pairing code, or it ran out. */
  | 'codeGone'
  /** The cloud has retired this PC. */
  | 'retired'
  /** The PC to be replaced was retired or replaced meanwhile. */
  | 'notReplaceable'
  /** The cloud can't do it just now. */
  | 'clockAhead'
  /** The business has as many pharmacies as the cloud allows. */
  | 'pharmacyLimit'
  | 'internal'

/** An outcome that the caller expects and answers. Anything else that is thrown is a fault. */
export class SetupError extends Error {
  override readonly name = 'SetupError'
  readonly failure: SetupFailure

  constructor(failure: SetupFailure) {
    super(failure.code)
    this.failure = failure
  }
}

/** The failure that an answer of the cloud stands for. The first rule that holds counts. */
export const failureOf = (status: number, path: string, answer: unknown): SetupFailure => {
  const { error, problems } = isRecord(answer) ? answer : {}
  if (status === 429) return { code: 'tooManyRequests' }
  if (error === 'invalidForm') return { code: 'invalidForm', problems: problemsIn(problems) }
  if (error === 'emailTaken') return { code: 'emailTaken' }
  if (status === 503 && error === 'clockAhead') return { code: 'clockAhead' }
  if (status === 409 && error === 'pharmacyLimit') return { code: 'pharmacyLimit' }
  if (status === 404 && error === 'unknownCode') return { code: 'codeGone' }
  if (status === 409 && error === 'notReplaceable') return { code: 'notReplaceable' }
  const signsIn = path.startsWith('/api/auth/sign-in') || path.startsWith('/api/owner/sign-in')
  if (signsIn && (status === 401 || status === 400)) return { code: 'wrongPassword' }
  return { code: [401, 403, 409].includes(status) ? 'refused' : 'internal' }
}

const problemsIn = (problems: unknown): Record<string, string> =>
  isRecord(problems)
    ? Object.fromEntries(Object.entries(problems).filter((entry): entry is [string, string] => isText(entry[1])))
    : {}
