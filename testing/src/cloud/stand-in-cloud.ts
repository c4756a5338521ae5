/**
 * Stands in for the cloud, which is no part of this system: it answers the PCs as the real one does, on a port of this
 * machine, and keeps all that it knows in memory.
 *
 *   const cloud = await openCloud()
 *   await cloud.signUp()
 *   cloud.approve('ABCD-EFGH')                              // as on the owner's phone
 *   await cloud.next('/api/devices/register', answerLost)   // once: it does the work, but its answer is lost
 *   cloud.trouble = late(5000)                              // until it is null again
 *   cloud.goAway()                                          // until cloud.comeBack()
 *   cloud.word.now = () => Date.now() + 3_600_000           // it lies about the time
 *   cloud.word.key = openCloudKey()                         // it signs with a key that no PC knows
 *   cloud.sync.says = () => null                            // it is silent on the sync connections
 */
import { scryptPinHasher } from '@corvessa/app/testing'
import { type OwnerPc, type SignedIn, type SignupForm, UPDATE_FEED_PATH } from '@corvessa/cloud'
import { openAccounts, type Pharmacy } from './accounts.ts'
import { type Answer, answerOf, type Call, openHttp } from './http.ts'
import { openPairing } from './pairing.ts'
import { openProofs } from './proofs.ts'
import { refuse } from './refusal.ts'
import { openRegisteredPcs } from './registered-pcs.ts'
import { openSyncService } from './sync-service.ts'
import { openUpdateFeed } from './update-feed.ts'
import { openWord } from './word.ts'

export { answerLost, cutOff, late, nonsense, redirectedTo, type Trouble } from './http.ts'

/** What an owner types who signs up. */
export const SIGNUP: SignupForm = {
  businessName: 'Adom Health',
  pharmacyName: 'Adom Pharmacy',
  town: 'Accra',
  region: 'greaterAccra',
  area: 'Osu',
  phone: '024 123 4567',
  ownerName: 'Ama Mensah',
  email: 'ama@adom.test',
  password: 'blue kente 52',
  pin: '4071',
  country: 'GH',
  vat: null,
  pharmacist: null,
}

export type StandInCloud = Awaited<ReturnType<typeof openCloud>>

export const openCloud = async ({ port = 0 }: { port?: number } = {}) => {
  const word = openWord()
  const accounts = openAccounts({ word, hashPin: scryptPinHasher.hash })
  const proofs = openProofs(word)
  const pcs = openRegisteredPcs({
    word,
    accounts,
    proofs,
    isConnected: deviceId => sync.connected.has(deviceId),
    writtenBy: (pharmacy, deviceId) => sync.writtenBy(pharmacy, deviceId),
    changed: pharmacy => sync.keysChanged(pharmacy),
  })
  const pairing = openPairing({ word, proofs, pcs })
  const updates = openUpdateFeed(pcs)

  /** The answers, by method and path. The parts of the path in place of "*" are passed on after the call. */
  const operations: Record<string, (call: Call, ...named: string[]) => unknown> = {
    'POST /api/signup': ({ body }) => accounts.signUp(body),
    'POST /api/auth/sign-in/email': ({ body }) => accounts.signIn(body),
    'POST /api/auth/sign-out': ({ token }) => accounts.signOut(token),
    'POST /api/owner/sign-in': ({ body }) => accounts.signIn(body),
    'POST /api/owner/sign-out': ({ token }) => accounts.signOut(token),
    'GET /api/owner/pharmacies': ({ token }) => accounts.pharmaciesOf(token),
    'GET /api/owner/pharmacies/*': ({ token }, pharmacyId = '') => pcs.pharmacy(token, pharmacyId),
    'POST /api/owner/businesses/*/pharmacies': ({ token, body }, businessId = '') =>
      accounts.addPharmacy(token, businessId, body),
    'POST /api/owner/pharmacies/*/devices/*/retire': ({ token, body }, pharmacyId = '', deviceId = '') =>
      pcs.retireByOwner(token, pharmacyId, deviceId, body),
    'POST /api/devices/challenge': () => proofs.challenge(),
    'POST /api/devices/register': ({ token, body }) => pcs.registerWithOwner(token, body),
    'POST /api/devices/bundle': ({ body }) => pcs.bundle(body),
    'POST /api/devices/keys': ({ body }) => pcs.keys(body),
    'POST /api/devices/setup-applied': ({ body }) => pcs.setupApplied(body),
    'POST /api/devices/replace': ({ body }) => pcs.replace(body),
    'POST /api/devices/pairing': ({ body }) => pairing.askCode(body),
    'POST /api/devices/pairing/status': ({ body }) => pairing.status(body),
    'POST /api/devices/pairing/cancel': ({ body }) => pairing.cancel(body),
    'POST /api/devices/pairing/pickup': ({ body }) => pairing.pickUp(body),
    [`GET ${UPDATE_FEED_PATH}latest.json`]: call => updates.read(call),
    [`GET ${UPDATE_FEED_PATH}*`]: (_, name = '') => updates.download(name),
  }

  const work = (call: Call): Promise<Answer> =>
    answerOf(() => {
      const { method, path, headers } = call
      // Another site's page can't send this origin.
      if (method === 'POST' && headers.origin !== `http://${headers.host}`) refuse(403, 'origin')
      for (const [operation, answer] of Object.entries(operations)) {
        const named = namedIn(operation, `${method} ${path}`)
        if (named) return answer(call, ...named)
      }
      return refuse(404, 'notFound')
    })

  const http = await openHttp(port, work)
  const sync = openSyncService({ word, proofs, pcs, http })
  return Object.assign(http, {
    word,
    accounts,
    sync,
    updates,

    signUp: (form: Partial<SignupForm> = {}): Promise<SignedIn> => accounts.signUp({ ...SIGNUP, ...form }),

    /** Approves a code, as the owner does it on their phone. */
    approve: (code: string, name: string | null = null, pharmacy: Pharmacy = accounts.pharmacies[0]!): OwnerPc =>
      pairing.approve(code, pharmacy, name),
  })
}

const namedIn = (operation: string, asked: string): string[] | null => {
  const parts = asked.split('/')
  const wanted = operation.split('/')
  const fits = parts.length === wanted.length && wanted.every((part, at) => part === '*' || part === parts[at])
  return fits ? parts.filter((_, at) => wanted[at] === '*').map(decodeURIComponent) : null
}
