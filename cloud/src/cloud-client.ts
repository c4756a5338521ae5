/**
 * The cloud's HTTP API. Each function sends one request. When the cloud refuses it, or no proper answer comes, a `SetupError`
 * is thrown; nothing is tried again. The caller keeps the owner's token, and signs it out.
 *
 * The members of a successful answer aren't checked here, but by the code that uses them.
 */
import { isRecord, isText, listOf } from '@corvessa/domain-core/signed'
import { type CloudTimeSample, type DeviceProof, encodeTimeProof, isCloudTime } from '@corvessa/sync'
import { answerText } from './answer-text.ts'
import type { Challenge, DeviceBundle, DeviceKeyList, RegisterDevice } from './devices.ts'
import type { AskPairingCode, PairingCode, PairingStatus } from './pairing.ts'
import {
  isOwnerPharmacy,
  type OwnerPharmacies,
  type OwnerPharmacy,
  type OwnerPharmacyDetail,
  type PharmacyAdded,
  type SignedIn,
} from './pharmacies.ts'
import type { AskReplace, PcDraining, PcRetired, ReplaceStatus, ReportReason } from './retirement.ts'
import { failureOf, SetupError } from './setup-failure.ts'
import type { AddPharmacyForm, SignupForm } from './signup-form.ts'
import { isOfWrongDate, learnSystemRoots } from './system-roots.ts'

type MemberOf<Shape> = Shape extends unknown ? keyof Shape : never
/** An answer whose members are known by name only: their values are not checked yet. */
export type Answer<Shape> = { readonly [Member in MemberOf<Shape>]?: unknown }

export interface CloudClientOptions {
  /** The cloud's origin. */
  baseUrl: string
  fetcher?: typeof fetch
  onTime?(sample: CloudTimeSample): void
  /** Is given the statement as it came, before the call fails with "retired". */
  onRetired?(retirement: unknown): void
}

const GIVEN_UP_AFTER_MS = 20_000
/** Far more than a pharmacy's longest list of keys. */
const MAX_ANSWER_BYTES = 16_000_000

export class CloudClient {
  private readonly options: CloudClientOptions

  constructor(options: CloudClientOptions) {
    this.options = options
  }

  /** Gives nothing for an answer without JSON. */
  async call(method: 'GET' | 'POST', path: string, body?: unknown, token?: string): Promise<unknown> {
    const { baseUrl, fetcher = fetch, onTime, onRetired } = this.options
    const url = new URL(path, baseUrl)
    // The cloud refuses calls from other sites as forged. A caller that is no web page looks like one without an origin.
    const headers = new Headers({ 'content-type': 'application/json', origin: url.origin })
    if (token !== undefined) headers.set('authorization', `Bearer ${token}`)
    const request: RequestInit = {
      method,
      headers,
      redirect: 'manual', // followed, it would hand the owner's password to another host
      signal: AbortSignal.timeout(GIVEN_UP_AFTER_MS),
      ...(body !== undefined && { body: JSON.stringify(body) }),
    }
    const sentAt = Date.now()
    const response = await fetcher(url, request)
      .catch(failure => {
        if (learnSystemRoots(failure)) return fetcher(url, request) // nothing was sent yet
        throw failure
      })
      .catch(failure => {
        throw new SetupError({ code: 'offline', ...(isOfWrongDate(failure) && { wrongDate: true }) })
      })
    const receivedAt = Date.now()
    const answer = await jsonOf(response)
    const { cloudTime, error, retirement } = isRecord(answer) ? answer : {}
    if (response.ok) {
      if (isCloudTime(cloudTime)) onTime?.({ proof: encodeTimeProof(cloudTime), sentAt, receivedAt })
      return answer
    }
    if (response.status === 410 && error === 'retired') {
      onRetired?.(retirement)
      throw new SetupError({ code: 'retired' })
    }
    throw new SetupError(failureOf(response.status, path, answer))
  }

  signUp(form: SignupForm): Promise<Answer<SignedIn>> {
    return this.ask('POST', '/api/signup', form)
  }

  /** Gives the owner's token. */
  signIn(email: string, password: string): Promise<string> {
    return this.tokenFrom('/api/auth/sign-in/email', email, password)
  }

  async pharmacies(token: string): Promise<OwnerPharmacy[]> {
    const { pharmacies } = await this.ask<OwnerPharmacies>('GET', '/api/owner/pharmacies', undefined, token)
    return areOwnerPharmacies(pharmacies) ? pharmacies : unusable()
  }

  addPharmacy(token: string, businessId: string, form: AddPharmacyForm): Promise<Answer<PharmacyAdded>> {
    return this.ask('POST', `/api/owner/businesses/${encodeURIComponent(businessId)}/pharmacies`, form, token)
  }

  async signOut(token: string): Promise<void> {
    await this.call('POST', '/api/auth/sign-out', {}, token)
  }

  /** Asks for a challenge, which is good for one proof. */
  async challenge(): Promise<string> {
    const { challenge } = await this.ask<Challenge>('POST', '/api/devices/challenge')
    return isText(challenge) ? challenge : unusable()
  }

  register(token: string, body: RegisterDevice): Promise<Answer<DeviceBundle>> {
    return this.ask('POST', '/api/devices/register', body, token)
  }

  /** Asks once more for what the registration answered. The proof is for "bundle". */
  bundle(proof: DeviceProof): Promise<Answer<DeviceBundle>> {
    return this.ask('POST', '/api/devices/bundle', proof)
  }

  pharmacy(token: string, pharmacyId: string): Promise<Answer<OwnerPharmacyDetail>> {
    return this.ask('GET', `/api/owner/pharmacies/${encodeURIComponent(pharmacyId)}`, undefined, token)
  }

  replace(body: AskReplace): Promise<Answer<ReplaceStatus>> {
    return this.ask('POST', '/api/devices/replace', body)
  }

  /** Opens the session in which an owner reports a PC. Gives its token. */
  ownerSignIn(email: string, password: string): Promise<string> {
    return this.tokenFrom('/api/owner/sign-in', email, password)
  }

  retirePc(
    token: string,
    pharmacyId: string,
    deviceId: string,
    reason: ReportReason,
    retireNow = false,
  ): Promise<Answer<PcRetired | PcDraining>> {
    const pc = `/api/owner/pharmacies/${encodeURIComponent(pharmacyId)}/devices/${encodeURIComponent(deviceId)}`
    return this.ask('POST', `${pc}/retire`, { reason, retireNow }, token)
  }

  async ownerSignOut(token: string): Promise<void> {
    await this.call('POST', '/api/owner/sign-out', {}, token)
  }

  /** The proof is for "keys". */
  keys(proof: DeviceProof): Promise<Answer<DeviceKeyList>> {
    return this.ask('POST', '/api/devices/keys', proof)
  }

  /** The proof is for "setupApplied". */
  async setupApplied(proof: DeviceProof): Promise<void> {
    await this.call('POST', '/api/devices/setup-applied', proof)
  }

  askCode(body: AskPairingCode): Promise<Answer<PairingCode>> {
    return this.ask('POST', '/api/devices/pairing', body)
  }

  /** By the id that the PC chose for itself. */
  pairingStatus(deviceId: string): Promise<Answer<PairingStatus>> {
    return this.ask('POST', '/api/devices/pairing/status', { deviceId })
  }

  /** The proof is for "pairingCancel". */
  async cancelCode(proof: DeviceProof): Promise<void> {
    await this.call('POST', '/api/devices/pairing/cancel', proof)
  }

  /** The proof is for "pairingPickup". */
  pickUp(proof: DeviceProof): Promise<Answer<DeviceBundle>> {
    return this.ask('POST', '/api/devices/pairing/pickup', proof)
  }

  private async ask<Shape>(
    method: 'GET' | 'POST',
    path: string,
    body?: unknown,
    token?: string,
  ): Promise<Answer<Shape>> {
    const answer = await this.call(method, path, body, token)
    return isRecord(answer) ? answer : unusable()
  }

  private async tokenFrom(path: string, email: string, password: string): Promise<string> {
    const { token } = await this.ask<{ token: string }>('POST', path, { email, password })
    return isText(token) ? token : unusable()
  }
}

const areOwnerPharmacies = listOf(isOwnerPharmacy)

/** The answer lacks what was asked for. */
const unusable = (): never => {
  throw new SetupError({ code: 'internal' })
}

/** The answer's JSON; undefined when there is none, when it breaks off, or when it is too long to be an answer. */
const jsonOf = async (response: Response): Promise<unknown> => {
  try {
    if (!response.headers.get('content-type')?.includes('application/json')) return void (await response.body?.cancel())
    const text = await answerText(response, MAX_ANSWER_BYTES)
    return text === null ? undefined : JSON.parse(text)
  } catch {
    return undefined
  }
}
