/** Imports that the build of the page handles: a style sheet is added to the page, and a picture gives its address. */
declare module '*.css'
declare module '*.svg' {
  const address: string
  export default address
}

interface ImportMeta {
  readonly env: {
    /** The number that people write to when they need a hand. */
    readonly CORVESSA_WHATSAPP?: string
  }
}
