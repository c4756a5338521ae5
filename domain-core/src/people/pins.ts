/** Makes and checks what the records keep of a PIN. Both take long on purpose, so they run outside any transaction. */
export interface PinHasher {
  hash(pin: string): Promise<string>
  verify(pin: string, pinHash: string): Promise<boolean>
  /** Whether the hash was made with other settings than today's, and is made again at the next sign-in. */
  needsRehash(pinHash: string): boolean
}
