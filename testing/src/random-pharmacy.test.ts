import { test } from 'vitest'
import { allDeeds } from './deeds/all.ts'
import { runRandomPharmacy } from './random-pharmacy.ts'
import { openForTrade } from './trading.ts'

test.each([1, 2, 3, 4])('PCs that were apart end with the same rows (seed %d)', async seed => {
  await runRandomPharmacy({ seed, deeds: allDeeds, start: openForTrade })
})

test.each([9, 10])('what a PC copies of others leaves nothing to be worked out anew (seed %d)', async seed => {
  await runRandomPharmacy({ seed, deeds: allDeeds, start: openForTrade, withCopyingPc: true })
})

test.each([5, 6, 7, 8])('whatever a broken PC records, the others go on and agree (seed %d)', async seed => {
  await runRandomPharmacy({ seed, deeds: allDeeds, start: openForTrade, withBrokenPc: true })
})
