/**
 * Many antivirus programs read what comes over TLS and sign it anew, with a root of their own that they add to those of
 * Windows. Browsers go by these; Node.js knows only the roots that it came with, and on such a PC nobody would prove to it
 * to be the cloud.
 */
import tls from 'node:tls'
import { isRecord } from '@corvessa/domain-core/signed'

const UNKNOWN_ROOT: readonly unknown[] = [
  'SELF_SIGNED_CERT_IN_CHAIN',
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'UNABLE_TO_GET_ISSUER_CERT',
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
]

const codeOf = (failure: unknown): unknown => {
  const { code, cause } = isRecord(failure) ? failure : {}
  return code ?? (isRecord(cause) ? cause.code : undefined)
}

/** The battery of an old PC is often empty, and its date then years back: no certificate holds yet. */
export const isOfWrongDate = (failure: unknown): boolean =>
  ['CERT_NOT_YET_VALID', 'CERT_HAS_EXPIRED'].includes(String(codeOf(failure)))

let areKnown = false

/**
 * From then on the process trusts whom the system does. Reading its roots takes a while, so it waits for a connection that
 * failed for want of one. Answers whether this one did: it may be tried again.
 */
export const learnSystemRoots = (failure: unknown): boolean => {
  if (!UNKNOWN_ROOT.includes(codeOf(failure))) return false
  if (!areKnown) tls.setDefaultCACertificates([...tls.getCACertificates('default'), ...tls.getCACertificates('system')])
  areKnown = true
  return true
}
