/** Nobody's number: each release is built with the real one. */
const NUMBER_OF_NOBODY = '+233 30 000 0000'
const NO_BREAK = '\u00a0'

/** Where people reach Corvessa on WhatsApp, in one piece on its line. */
export const SUPPORT_NUMBER = (import.meta.env.CORVESSA_WHATSAPP ?? NUMBER_OF_NOBODY).replaceAll(' ', NO_BREAK)
