declare global {
  /** Filled where the texts are, in `texts/error.ts` of the app: a code that isn't there doesn't compile. */
  interface RefusalCodes {}
  /** A program that runs the core without the app has no such list. */
  type RefusalCode = keyof RefusalCodes extends never ? string : keyof RefusalCodes
}

/**
 * The error with which the pharmacy's rules refuse something. It has a code, by which the page finds the text for the person at
 * the counter (`error.…` in its texts), and one plain sentence for developers. Any other error is a fault of the program.
 */
export class DomainError extends Error {
  readonly code: RefusalCode

  constructor(code: RefusalCode, sentence: string) {
    super(sentence)
    this.name = 'DomainError'
    this.code = code
  }
}

/** A declared function, so that the compiler knows what holds after `if (!is…(value)) refuse(…)`. */
export function refuse(code: RefusalCode, sentence: string): never {
  throw new DomainError(code, sentence)
}
