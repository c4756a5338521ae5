/** Receipt printers and what they print. */
export * from './example-documents.ts'
export { openPaperPictures } from './paper-pictures.ts'
export * from './receipt-printer.ts'
