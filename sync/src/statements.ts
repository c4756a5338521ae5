/**
 * What the cloud signs, since no PC can vouch for it. Each statement names one of the cloud's keys, and carries a signature
 * over a text that each PC puts together anew from the statement's members. PCs pass statements on unchanged, and believe
 * them from any PC.
 *
 * A statement's form is checked before its signature. No check throws.
 */
import {
  canonicalJson,
  type DeviceRetirement,
  fields,
  holdsInfinite,
  type Is,
  isRecord,
  isRetirementStatement,
  isSignature,
  isText,
  isWholeNumber,
  listOf,
  retirementText,
  unsafeText,
} from '@corvessa/domain-core/signed'
import type { Verifier } from './ed25519.ts'

/** A key that the cloud signs with. */
export interface TimeKey {
  kid: string
  /** SPKI DER, in base64. */
  publicKey: string
}

interface Signed {
  kid: string
  sig: string
}

/** How many entries of each PC the cloud has. */
export interface CloudHeld extends Signed {
  pharmacyId: string
  heads: [deviceId: string, sequence: number, hash: string][]
  t: number
}

/** A published copy of the Master Catalogue, with the SHA-256 of each of its parts. */
export interface CatalogueManifest extends Signed {
  country: string
  serial: number
  version: string
  parts: string[]
  t: number
}

/** A page of a business's catalogue contributions, numbered by the cloud. */
export interface ContributionPage extends Signed {
  business: string
  /** Names the numbering, and says when it began. */
  epoch: string
  since: number
  /** How many contributions come before this page. */
  after: number
  items: Readonly<Record<string, unknown>>[]
  t: number
}

/** Says that an owner has seen an exception, outside of the desktop program. */
export interface OwnerMark extends Signed {
  pharmacyId: string
  /** The PC that has to record it. */
  deviceId: string
  exceptionId: string
  staffMemberId: string
  markedAt: number
  /** It must be recorded before this time. */
  claimUntil: number
}

const MAX_HELD_DEVICES = 1000
export const MAX_CATALOGUE_PARTS = 2000
const MAX_PAGE_CONTRIBUTIONS = 200
const MAX_PAGE_CHARS = 1_000_000

/** A text with so many UTF-16 code units, from the first number to the last. */
export const isTextOf =
  (from: number, to: number): Is<string> =>
  (value): value is string =>
    isText(value) && value.length >= from && value.length <= to

const textLike =
  (pattern: RegExp): Is<string> =>
  (value): value is string =>
    isText(value) && pattern.test(value)

export const wholeFrom =
  (least: number): Is<number> =>
  (value): value is number =>
    isWholeNumber(value, least)

const listUpTo = <T>(from: number, to: number, is: Is<T>): Is<T[]> => {
  const isList = listOf(is)
  return (value): value is T[] => Array.isArray(value) && value.length >= from && value.length <= to && isList(value)
}

export const isId = isTextOf(1, 200)
export const isTime = wholeFrom(1)
export const isEpoch = textLike(/^[A-Za-z0-9_-]{1,64}$/)
const isKeyId = textLike(/^[A-Za-z0-9_-]{1,32}$/)
const isHash = isTextOf(1, 1000)
export const signed = { kid: isKeyId, sig: isSignature }

const isHead = (value: unknown): value is CloudHeld['heads'][number] =>
  Array.isArray(value) && value.length === 3 && isId(value[0]) && isWholeNumber(value[1], 1) && isHash(value[2])

const isVersion = (value: unknown): value is string =>
  isText(value) && value !== '' && [...value].length <= 200 && !unsafeText(value)

/**
 * Refuses numbers that aren't finite. They are signed as null, so whoever passes the page on could put one in a null's
 * place.
 */
const isItems = (value: unknown): value is ContributionPage['items'] =>
  listUpTo(1, MAX_PAGE_CONTRIBUTIONS, isRecord)(value) &&
  !holdsInfinite(value) &&
  JSON.stringify(value).length <= MAX_PAGE_CHARS

export const isCloudHeld = fields<CloudHeld>({
  pharmacyId: isId,
  heads: listUpTo(0, MAX_HELD_DEVICES, isHead),
  t: isTime,
  ...signed,
})

export const isCatalogueManifest = fields<CatalogueManifest>({
  country: textLike(/^[A-Z]{2}$/),
  serial: wholeFrom(1),
  version: isVersion,
  parts: listUpTo(1, MAX_CATALOGUE_PARTS, textLike(/^[0-9a-f]{64}$/)),
  t: isTime,
  ...signed,
})

export const isContributionPage = fields<ContributionPage>({
  business: isId,
  epoch: isEpoch,
  since: isTime,
  after: wholeFrom(0),
  items: isItems,
  t: isTime,
  ...signed,
})

export const isOwnerMark = fields<OwnerMark>({
  pharmacyId: isId,
  deviceId: isId,
  exceptionId: isId,
  staffMemberId: isId,
  markedAt: isTime,
  claimUntil: isTime,
  ...signed,
})

const RETIREMENT_MEMBERS = 10

/** Refuses other members too: entries carry the whole statement, and nobody would have signed those. */
export const isDeviceRetirement = (value: unknown): value is DeviceRetirement =>
  isRetirementStatement(value) &&
  Object.keys(value).length === RETIREMENT_MEMBERS &&
  isKeyId(value.kid) &&
  isSignature(value.sig)

export const cloudHeldText = ({ pharmacyId, heads, t, kid }: Omit<CloudHeld, 'sig'>): string =>
  `corvessa-cloud-held/1\n${canonicalJson({ pharmacyId, heads, t, kid })}`

export const catalogueManifestText = (manifest: Omit<CatalogueManifest, 'sig'>): string => {
  const { country, serial, version, parts, t, kid } = manifest
  return `corvessa-catalogue/1\n${canonicalJson({ country, serial, version, parts, t, kid })}`
}

export const contributionPageText = (page: Omit<ContributionPage, 'sig'>): string => {
  const { business, epoch, since, after, items, t, kid } = page
  return `corvessa-contributions/1\n${canonicalJson({ business, epoch, since, after, items, t, kid })}`
}

export const ownerMarkText = (mark: Omit<OwnerMark, 'sig'>): string => {
  const { pharmacyId, deviceId, exceptionId, staffMemberId, markedAt, claimUntil, kid } = mark
  const meant = { pharmacyId, deviceId, exceptionId, staffMemberId }
  return `corvessa-owner-mark/1\n${canonicalJson({ ...meant, markedAt, claimUntil, kid })}`
}

/** Whether the statement is signed by the key that it names, if that key is known. */
const verifies =
  <S extends Signed>(textOf: (statement: S) => string) =>
  (statement: S, timeKeys: readonly TimeKey[], { verify }: Verifier): boolean => {
    const key = timeKeys.find(({ kid }) => kid === statement.kid)
    return key !== undefined && verify(key.publicKey, textOf(statement), statement.sig)
  }

export const verifyCloudHeld = verifies<CloudHeld>(cloudHeldText)
export const verifyCatalogueManifest = verifies<CatalogueManifest>(catalogueManifestText)
export const verifyContributionPage = verifies<ContributionPage>(contributionPageText)
const verifyOwnerMark = verifies<OwnerMark>(ownerMarkText)
const verifyRetirement = verifies<DeviceRetirement>(retirementText)

export const verifyDeviceRetirement = (
  value: unknown,
  timeKeys: readonly TimeKey[],
  verifier: Verifier,
): value is DeviceRetirement => isDeviceRetirement(value) && verifyRetirement(value, timeKeys, verifier)

export type OwnerMarkRefusal = 'forged' | 'notOurs' | 'expired'

export interface MarkReceiver {
  deviceId: string
  pharmacyId: string
  timeKeys: readonly TimeKey[]
  verifier: Verifier
  /** The corrected time. */
  now: number
}

/** Why the mark can't be taken; null when it can. */
export const checkOwnerMark = (
  mark: OwnerMark,
  { deviceId, pharmacyId, timeKeys, verifier, now }: MarkReceiver,
): OwnerMarkRefusal | null => {
  if (!verifyOwnerMark(mark, timeKeys, verifier)) return 'forged'
  if (mark.deviceId !== deviceId || mark.pharmacyId !== pharmacyId) return 'notOurs'
  return mark.claimUntil <= now ? 'expired' : null
}

/** The newest entry of a PC that the cloud has. */
export const heldOf = ({ heads }: CloudHeld, deviceId: string): { sequence: number; hash: string } | null => {
  const head = heads.find(([device]) => device === deviceId)
  return head ? { sequence: head[1], hash: head[2] } : null
}

/** Whether the newer word of the cloud replaces the one that is here. Never one that says less of this PC. */
export const supersedes = (heard: CloudHeld, held: CloudHeld | null, thisPc: string): boolean => {
  if (!held) return true
  const before = heldOf(held, thisPc)?.sequence ?? 0
  const after = heldOf(heard, thisPc)?.sequence ?? 0
  if (after !== before) return after > before
  return heard.t !== held.t ? heard.t > held.t : sumOf(heard) > sumOf(held)
}

const sumOf = ({ heads }: CloudHeld): number => heads.reduce((sum, [, sequence]) => sum + sequence, 0)
