import { randomUUIDv7 } from 'node:crypto'
import { openEncryptedDatabase, openTurn } from '@corvessa/app/testing'
import { reusingStatements, sqliteDialect } from '@corvessa/domain-core'
import { type Chance, type Goods, joiningTransactions, openPc, type PharmacyPc, tradeADay } from '@corvessa/testing'
import { Kysely } from 'kysely'

export const KEY = 'ab'.repeat(32)
export const PRODUCTS = Array.from({ length: 600 }, (_, at) => `Soap ${at}`)
const SALES_A_DAY = 225

/** Opens a PC whose records are in an encrypted file, as in the program. All that is done in one `asOne` is a single commit. */
export const openPcOnDisk = async (file: string, name = 'a') => {
  const database = openEncryptedDatabase(file, KEY)
  const { connection, asOne } = joiningTransactions(reusingStatements(database))
  const db = new Kysely({ dialect: sqliteDialect(connection) }) as PharmacyPc['db']
  return { pc: await openPc(name, { db, ids: { next: randomUUIDv7 }, openTurn }), asOne, database }
}

/** How many days of trade make so many entries: a sale is two. */
export const daysOf = (entries: number): number => Math.ceil((entries - PRODUCTS.length * 2) / (SALES_A_DAY * 2))

export const tradeDays = async (
  { pc, asOne }: { pc: PharmacyPc; asOne(work: () => Promise<unknown>): Promise<void> },
  goods: readonly Goods[],
  days: number,
  chance: Chance,
): Promise<void> => {
  for (let day = 0; day < days; day += 20) {
    await asOne(async () => {
      for (let next = day; next < Math.min(day + 20, days); next++) await tradeADay(pc, goods, SALES_A_DAY, chance)
    })
  }
}
