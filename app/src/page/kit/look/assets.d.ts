/** What the page's build makes of files that are no programs: a style sheet is added, a picture gives its address. */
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
