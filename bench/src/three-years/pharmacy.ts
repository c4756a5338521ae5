/**
 * A pharmacy with three years of trade behind it: two PCs, 20,000 products, half of them stocked, 225,000 sales and all that
 * comes with them. A fortnight is traded by commands; the others are its entries again. The first PC then works everything
 * out from them, as after an update. Of the last fortnight it has yet to hear what the other PC did.
 *
 * Making it takes minutes, so it is kept in the system's folder for temporary files, and made again when it is gone.
 */
import { existsSync } from 'node:fs'
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Entry } from '@corvessa/domain-core'
import { OPENING_TIME, openPc, type PharmacyPc, staffPcs } from '@corvessa/testing'
import { openPcOnDisk } from '../shop.ts'
import { DAYS, furnish, tradeAFortnight } from './fortnight.ts'
import { repeat } from './repeat.ts'

const DAY_MS = 86_400_000
const FOLDER = path.join(tmpdir(), 'corvessa-three-years')

/** 75 are three years. */
const FORTNIGHTS = Number(process.env.FORTNIGHTS ?? 75)

/** The pharmacy's file. It is made first if it isn't there. */
export const keepThreeYears = (): Promise<string> => keepPharmacy(FORTNIGHTS)

/** The same after so many fortnights. */
export const keepPharmacy = async (fortnights: number): Promise<string> => {
  const file = path.join(FOLDER, `${fortnights}.db`)
  if (!existsSync(file)) await make(file, fortnights)
  return file
}

/** The pharmacy's first PC, with the owner signed in, and how long it took to start, in milliseconds. */
export const openThreeYears = async (file: string) => {
  const began = performance.now()
  const { pc, database } = await openPcOnDisk(file)
  const started = performance.now() - began
  await pc.core.execute({ type: 'signIn', ...(await ownerOf(pc)) })
  return { pc, database, started }
}

export const ownerOf = async ({ core }: PharmacyPc) => {
  const owner = (await core.query({ type: 'staff' })).find(person => person.owner)!
  return { staffMemberId: owner.staffMemberId, pin: '4071' }
}

/** What the other PC recorded in the last fortnight. */
export const readApart = async (file: string): Promise<Entry[]> => JSON.parse(await readFile(`${file}.apart`, 'utf8'))

const make = async (file: string, fortnights: number): Promise<void> => {
  const began = performance.now()
  const tell = (what: string) => console.log(`${Math.round((performance.now() - began) / 1000)} s: ${what}`)
  await mkdir(FOLDER, { recursive: true })
  const partial = `${file}.partial`
  for (const end of ['', '-wal', '-journal']) await rm(partial + end, { force: true })
  const { pc: first, asOne } = await openPcOnDisk(partial)
  const second = await openPc('b')
  for (const { clock } of [first, second]) clock.now = OPENING_TIME - (fortnights * DAYS + 1) * DAY_MS
  const pcs = await staffPcs(first, second)
  const before = new Map<string, number>()
  await asOne(async () => {
    const shop = await furnish(pcs)
    for (const { deviceId, sequence } of await first.core.log.heads()) before.set(deviceId, sequence)
    tell('the shelves are filled')
    await tradeAFortnight(pcs, shop)
  })
  tell('a fortnight is traded')
  for (const pc of pcs) await pc.close()
  const apart = repeat(partial, { before, fortnights, lasts: DAYS * DAY_MS }, pcs)
  await writeFile(`${file}.apart`, JSON.stringify(apart))
  tell('three years are on record')
  const { pc } = await openPcOnDisk(partial)
  await pc.close()
  tell('they are worked out')
  await rename(partial, file)
}
