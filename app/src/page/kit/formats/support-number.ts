/** A number that belongs to nobody. Each release is built with the real one. */
const NUMBER_OF_NOBODY = '+233 30 000 0000'
const NO_BREAK = '\u00a0'

/** The WhatsApp number of Corvessa's support. Its spaces don't break, so that it stays on one line. */
export const SUPPORT_NUMBER = (import.meta.env.CORVESSA_WHATSAPP ?? NUMBER_OF_NOBODY).replaceAll(' ', NO_BREAK)
