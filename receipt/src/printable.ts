/** How other characters are spelled. Receipt printers print only the printable characters of ASCII. */
const SPELLED: Readonly<Record<string, string>> = {
  '₵': 'GHS',
  '¢': 'c',
  '‘': "'",
  '’': "'",
  '“': '"',
  '”': '"',
  '–': '-',
  '—': '-',
  '−': '-',
  '·': '-',
  '•': '*',
  '×': 'x',
  '…': '...',
  '\u00a0': ' ',
  '°': ' ',
  '™': '',
  '®': '',
  '½': '1/2',
  '¼': '1/4',
  '¾': '3/4',
  ß: 'ss',
  æ: 'ae',
  Æ: 'AE',
  ø: 'o',
  Ø: 'O',
  // Micrograms as mcg: a strength must be readable, and "ug" is taken for "mg".
  µ: 'mc',
  μ: 'mc',
  // Letters of Ghana's languages.
  ɛ: 'e',
  Ɛ: 'E',
  ɔ: 'o',
  Ɔ: 'O',
  ŋ: 'n',
  Ŋ: 'N',
  ɖ: 'd',
  Ɖ: 'D',
  ƒ: 'f',
  Ƒ: 'F',
  ɣ: 'g',
  Ɣ: 'G',
  ʋ: 'v',
  Ʋ: 'V',
}

/** Accents, once a text is decomposed, and control characters. */
const isDropped = (code: number): boolean => code < 32 || code === 127 || (code >= 0x300 && code <= 0x36f)

/**
 * The text in characters that a receipt printer prints. Two typed lines stay apart, since "500" above "2 boxes" must not print
 * as 5002 boxes. So does a fraction: "2½" must not print as "21/2".
 */
export const printable = (text: string): string =>
  text
    .replaceAll(/[\t\r\n]+/g, ' ')
    .replaceAll(/(?<=\S)(?=[½¼¾])/g, ' ')
    .normalize('NFD')
    .replaceAll(/[^ -~]/gu, character => (isDropped(character.codePointAt(0) ?? 0) ? '' : (SPELLED[character] ?? '?')))

export const ascii = (text: string): number[] => Array.from(printable(text), character => character.charCodeAt(0))
