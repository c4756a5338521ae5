import { spawn } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import {
  type Chance,
  chanceOf,
  openPc,
  openSqlite,
  openTill,
  staffPcs,
  stockShelves,
  verifyChain,
} from '@corvessa/testing'
import { expect, test } from 'vitest'

/** Runs a PC that says what it has confirmed, kills it after so many at any moment, and answers all that it said. */
const killedWhile = async (doing: 'recording' | 'selling', given: string[], chance: Chance): Promise<string[]> => {
  const program = fileURLToPath(import.meta.resolve(`@corvessa/testing/${doing}-pc`))
  const child = spawn(process.execPath, [program, ...given], { stdio: ['ignore', 'pipe', 'inherit'] })
  const confirmed = 1 + chance.below(20)
  const moment = chance.below(8)
  let said = ''
  for await (const chunk of child.stdout) {
    said += chunk
    if (said.split('\n').length > confirmed) setTimeout(() => child.kill('SIGKILL'), moment)
  }
  const answers = said.split('\n').slice(0, -1)
  expect(answers.length).toBeGreaterThanOrEqual(confirmed)
  return answers
}

test('a PC killed while it records loses nothing that was confirmed, and its chain holds', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvessa-killed-'))
  const chance = chanceOf(Date.now())
  try {
    const file = join(folder, 'pharmacy.db')
    for (let time = 0; time < 12; time++) {
      const confirmed = (await killedWhile('recording', [file], chance)).at(-1)
      const pc = await openPc('a', { db: openSqlite(file) })
      const chain = await pc.core.query({ type: 'entries' })
      verifyChain(chain)
      expect(chain.map(entry => entry.id)).toContain(confirmed)
      expect(chain.length % 2).toBe(0)
      const shown = await pc.db.selectFrom('added_pack_levels').select('position').execute()
      expect(shown).toHaveLength(chain.length)
      await pc.close()
    }
  } finally {
    await rm(folder, { recursive: true })
  }
})

test('a PC killed while it sells keeps every sale that was answered, and has one that is sent again once', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvessa-killed-'))
  const chance = chanceOf(Date.now())
  try {
    const file = join(folder, 'pharmacy.db')
    const [shop] = await staffPcs(await openPc('a', { db: openSqlite(file) }))
    await stockShelves(shop, ['Soap', 'Gauze'])
    await openTill(shop)
    const { staffMemberId, pin } = shop.people.owner
    await shop.close()
    const answered: string[] = []
    for (let time = 0; time < 5; time++) {
      const first = String(answered.length + 1)
      const answers = await killedWhile('selling', [file, staffMemberId, pin, first], chance)
      // Nobody has heard the last one: the next PC is asked for that sale again.
      answered.push(...answers.slice(0, -1))
      const pc = await openPc('a', { db: openSqlite(file) })
      const chain = await pc.core.query({ type: 'entries' })
      verifyChain(chain)
      const sales = await pc.db
        .selectFrom('sales')
        .select(['receipt_sequence', 'receipt_number'])
        .orderBy('receipt_sequence')
        .execute()
      expect(sales.map(sale => sale.receipt_sequence)).toEqual(sales.map((_, place) => place + 1))
      expect(sales.map(sale => sale.receipt_number).slice(0, answered.length)).toEqual(answered)
      expect([1, 2]).toContain(sales.length - answered.length)
      const of = (type: string) => chain.filter(entry => entry.type === type)
      expect([of('sale').length, of('salePayment').length]).toEqual([sales.length, sales.length])
      const quantities = await pc.db.selectFrom('stock_item_quantities').select('quantity').execute()
      expect(quantities.map(({ quantity }) => quantity)).toEqual([1000 - 10 * sales.length, 1000 - 10 * sales.length])
      await pc.close()
    }
  } finally {
    await rm(folder, { recursive: true })
  }
})
