/**
 * What the pharmacy's rules will not do is refused with one kind of error: a code for the program and
 * one plain sentence for the person at the counter. Anything else that is thrown is a fault of ours.
 */
export class DomainError extends Error {
  readonly code: string

  constructor(code: string, sentence: string) {
    super(sentence)
    this.name = 'DomainError'
    this.code = code
  }
}

/** A declared function, so that the compiler knows what holds after `if (!is…(value)) refuse(…)`. */
export function refuse(code: string, sentence: string): never {
  throw new DomainError(code, sentence)
}
