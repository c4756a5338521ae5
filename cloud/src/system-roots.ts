/**
 * Makes Node.js trust the root certificates of Windows too. Many antivirus programs read TLS connections and sign them anew
 * with a root that they add there. Node.js knows only its own roots, and would not believe the cloud on such a PC.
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

/**
 * Whether a certificate was refused for its dates. The battery of an old PC is often empty, and its clock then years behind.
 */
export const isOfWrongDate = (failure: unknown): boolean =>
  ['CERT_NOT_YET_VALID', 'CERT_HAS_EXPIRED'].includes(String(codeOf(failure)))

let areKnown = false

/**
 * If the connection failed since its root certificate isn't known, makes the process trust the roots of the system too. Reading
 * them takes a while, so it is done only then. Answers whether the connection may be tried again.
 */
export const learnSystemRoots = (failure: unknown): boolean => {
  if (!UNKNOWN_ROOT.includes(codeOf(failure))) return false
  if (!areKnown) tls.setDefaultCACertificates([...tls.getCACertificates('default'), ...tls.getCACertificates('system')])
  areKnown = true
  return true
}
