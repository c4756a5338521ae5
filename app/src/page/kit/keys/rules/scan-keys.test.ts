import { expect, test } from 'vitest'
import { isInScan, scanAtEnd } from './scan-keys.ts'
import { withoutNumber } from './scans.ts'

const BARCODE = '6030000000018'

/** Texts, each with the time from one of its keys to the next, and the pause before it. */
type Typed = [text: string, keyMs: number, pause?: number][]

/** What was typed, into what kind of box, and what of it was a scan. */
const TYPED: [string, Typed, into: Parameters<typeof scanAtEnd>[1], scan: string | null][] = [
  ['a scan', [[BARCODE, 10]], 'figures', BARCODE],
  ['a scan into a name', [[BARCODE, 10]], 'words', BARCODE],
  ['a scan while no box had the focus', [[BARCODE, 40]], 'nothing', BARCODE],
  ['a slow scan', [[BARCODE, 90]], 'figures', BARCODE],
  ['a slow scan into a name', [[BARCODE, 90]], 'words', BARCODE],
  ['a reference that looks like a barcode', [[BARCODE, 150]], 'words', null],
  [
    'a scan behind a number',
    [
      ['20', 200],
      [BARCODE, 10, 900],
    ],
    'figures',
    BARCODE,
  ],
  [
    'a slow scan behind an amount',
    [
      ['12500', 200],
      [BARCODE, 90, 900],
    ],
    'figures',
    BARCODE,
  ],
  ['a scan that was misread', [['6030000000011', 10]], 'figures', '6030000000011'],
  ['a scan that was misread, into a name', [['6030000000011', 10]], 'words', '6030000000011'],
  ['a short barcode', [['96385074', 10]], 'figures', '96385074'],
  ['an address', [['https://corvessa.example/p/1', 10]], 'words', 'https://corvessa.example/p/1'],
  // A busy PC tears it apart.
  [
    'a torn scan',
    [
      ['6030', 10],
      [BARCODE.slice(4), 10, 80],
    ],
    'figures',
    BARCODE,
  ],
  [
    'a torn scan into a reference',
    [
      ['6030', 10],
      [BARCODE.slice(4), 10, 80],
    ],
    'words',
    BARCODE,
  ],
  [
    'a scan with a long pause in it',
    [
      ['6030', 10],
      [BARCODE.slice(4), 1, 1500],
    ],
    'figures',
    BARCODE,
  ],
  // What was typed while the PC was busy comes at once.
  ['a name', [['Kwabena Asante', 1]], 'words', null],
  ['a name with a number', [['Dr A. 2nd', 1]], 'words', null],
  ['a phone number', [['0244123456', 1]], 'words', null],
  ['an invoice number', [['INV-2024-0117', 1]], 'words', null],
  ['a date', [['31122030', 1]], 'figures', null],
  ['an amount', [['12500.50', 1]], 'figures', null],
  ['a date with its strokes', [['05/10/2026', 1]], 'figures', null],
  ['a code of letters', [['LOT24A0117', 1]], 'figures', 'LOT24A0117'],
]

test.each(TYPED)('of %s, %j into %s, %s is a scan', (_, typed, into, scan) => {
  let now = 0
  const keys = typed.flatMap(([text, keyMs, pause = 0]) => {
    now += pause
    return [...text].map(key => {
      now += keyMs
      return { key, at: now }
    })
  })
  expect(scanAtEnd(keys, into)).toBe(scan)
})

test('behind a scan that found nothing, its count is left out and the next scan stays, however busy the PC was', () => {
  const keys = [...'12', 'Enter', ...BARCODE, 'Enter'].map(key => ({ key, at: 1000 }))
  expect(withoutNumber(keys)).toEqual(keys.slice(3))
})

test('a digit that picks an account is none of the scan typed right behind it', () => {
  const keys = [...`32${BARCODE}`, 'Enter'].map((key, place) => ({ key, at: place * 90 }))
  expect([0, 1, 2, 14].map(place => isInScan(keys, place))).toEqual([false, false, true, true])
})
