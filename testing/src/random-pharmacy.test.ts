import { test } from 'vitest'
import { allDeeds } from './deeds/all.ts'
import { runRandomPharmacy } from './random-pharmacy.ts'

test.each([1, 2, 3, 4, 5, 6, 7, 8])('PCs that were apart end with the same rows (seed %d)', async seed => {
  await runRandomPharmacy({ seed, deeds: allDeeds })
})
