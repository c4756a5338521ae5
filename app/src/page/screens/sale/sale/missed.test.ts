import { beforeEach, expect, test, vi } from 'vitest'
import type { BasketItem, PickedPack } from './basket/basket.ts'
import { openMissed } from './missed.ts'

const [zinc, unlisted] = ['6031000000015', '4006381333931']
const line = (name: string) => ({ stockItemId: name, productId: name, quantity: 1 }) as BasketItem
const pack = (entered: string, gtin?: string) => ({ entered, gtin, at: performance.now() }) as PickedPack
let missed: ReturnType<typeof openMissed>

beforeEach(async () => {
  vi.useFakeTimers()
  const product = { productId: 'zinc', name: 'Zinc', strength: '20mg' }
  const call = async (asked: object) => ({
    ok: true,
    result: JSON.stringify(asked).includes(zinc) ? { product } : null,
  })
  vi.stubGlobal('corvessaWriter', { call })
  vi.stubGlobal('window', {}) // no key is being handled
  vi.stubGlobal('KeyboardEvent', class {})
  missed = openMissed(() => {})
  for (const text of [zinc, unlisted, '6031000000016', 'soap 2']) missed.inVain(text)
  missed.inVain('parcetmol', true)
  await vi.advanceTimersByTimeAsync(9999)
  return () => vi.useRealTimers()
})

test.each([
  ['another scan', 'scan', '5000159484695', 'Zinc 20mg, “4006381333931”, “parcetmol”'],
  ['the same scan', 'scan', unlisted, 'Zinc 20mg, “parcetmol”'],
  ['a name', 'typed', undefined, 'Zinc 20mg'],
])('what is still missing after %s has brought aspirin into the basket', (_, entered, gtin, left) => {
  missed.basketChanged([], [line('aspirin')], pack(entered, gtin))
  expect(missed.said()).toBe(`Not added to the basket: ${left}.`)
})

test('one more of its line is what was missing; all is told until it is seen, and not to the customer who comes later', () => {
  missed.basketChanged([line('aspirin')], [line('aspirin'), line('zinc')])
  const told = missed.tell(null)
  expect(told).toMatch(/basket: “4.* “parcetmol”. Go back/)
  // Twice by heart, and once when something else has taken its place.
  for (const inSight of [told, told, null]) {
    vi.advanceTimersByTime(300)
    expect(missed.tell(inSight)).toBe(told)
  }
  vi.advanceTimersByTime(401)
  expect(missed.tell(told)).toBeNull()
  missed.basketChanged([], [line('aspirin')], pack('scan'))
  expect(missed.said()).toBeNull()
})

test('who has read a barcode goes on, also when its name comes only then', async () => {
  missed.dismissed()
  missed.inVain(zinc)
  const told = missed.tell(null)
  expect(told).toContain(zinc)
  await vi.advanceTimersByTimeAsync(401)
  expect(missed.said()).toContain('Zinc')
  expect(missed.tell(told)).toBeNull()
})
