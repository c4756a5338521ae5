import { allDeeds } from './deeds/all.ts'
import { runRandomPharmacy } from './random-pharmacy.ts'
import { openForTrade } from './trading.ts'

/** Runs the random pharmacy with seeds never tried before, or with the one given. Stops at the first that fails. */
const [given, times = '200'] = process.argv.slice(2)
const seeds =
  given && given !== 'new'
    ? [Number(given)]
    : Array.from({ length: Number(times) }, () => Date.now() + Math.floor(Math.random() * 1e9))

for (const [at, seed] of seeds.entries()) {
  process.stdout.write(`\r${at + 1} of ${seeds.length}, seed ${seed}  `)
  await runRandomPharmacy({
    seed,
    deeds: allDeeds,
    pcs: 2 + (seed % 4),
    steps: 200,
    // Every fifth begins with nothing, and so hardly gets to trade.
    ...(seed % 5 > 0 && { start: openForTrade }),
    withBrokenPc: seed % 2 === 0,
    withCopyingPc: seed % 4 === 1,
  })
}
process.stdout.write('\nEvery PC ended with the same rows.\n')
