/** An answer that is no success. */
export class Refused extends Error {
  readonly status: number
  readonly answer: object

  constructor(status: number, error: string, more: object) {
    super(error)
    this.status = status
    this.answer = { error, ...more }
  }
}

/**
 * Typed `never` because it always throws, so `value ?? refuse(...)` leaves the caller with neither
 * null nor undefined.
 */
export const refuse = (status: number, error: string, more: object = {}): never => {
  throw new Refused(status, error, more)
}
