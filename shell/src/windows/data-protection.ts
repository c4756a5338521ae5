/** Windows' Data Protection API: what it seals opens only for the same Windows user on the same PC. */
import koffi from 'koffi'

const crypt32 = koffi.load('crypt32.dll')
const kernel32 = koffi.load('kernel32.dll')

koffi.struct('DATA_BLOB', { cbData: 'uint32', pbData: 'uint8 *' })
const parameters =
  '(DATA_BLOB *in, void *description, void *entropy, void *reserved, void *prompt, uint32 flags, _Out_ DATA_BLOB *out)'
const protect = crypt32.func(`bool __stdcall CryptProtectData${parameters}`)
const unprotect = crypt32.func(`bool __stdcall CryptUnprotectData${parameters}`)
const localFree = kernel32.func('void * __stdcall LocalFree(void *memory)')

const askNobody = 1 // CRYPTPROTECT_UI_FORBIDDEN

/**
 * Windows allocates the output itself and writes its address and length into `out`, so the result
 * has to be copied before that memory is freed. With `askNobody` a call that would need a prompt
 * fails instead, and the failure text is thrown.
 */
const convert = (call: typeof protect, bytes: Uint8Array, failure: string): Uint8Array => {
  const out = { cbData: 0, pbData: null }
  if (!call({ cbData: bytes.length, pbData: bytes }, null, null, null, null, askNobody, out)) throw new Error(failure)
  // The copy comes before `localFree`: afterwards the pointer leads to memory that is no longer
  // ours.
  const converted = Uint8Array.from(koffi.decode(out.pbData, koffi.array('uint8', out.cbData)))
  localFree(out.pbData)
  return converted
}

export const seal = (bytes: Uint8Array) => convert(protect, bytes, "Windows couldn't seal the secret.")
export const unseal = (sealed: Uint8Array) =>
  convert(unprotect, sealed, "Windows couldn't open the secret: it was sealed by another user or on another PC.")

/**
 * Sends one byte, 1, there and back. A throw from either half counts as false.
 */
export const works = (): boolean => {
  try {
    return unseal(seal(Uint8Array.of(1)))[0] === 1
  } catch {
    return false
  }
}
