/*
 * Checks which set-up steps count and how their status reads. Each case starts from DONE, a one-PC
 * pharmacy with nothing left, and changes only the facts it is about.
 */
import { expect, test } from 'vitest'
import { type SetupFacts, setupChecklist, setupItemsLeft } from './setup-checklist.ts'
import { setupItemStatusText } from './setup-words.ts'

/**
 * Every step that applies is done here: 3 staff is more than one, and 1200 counted reaches the
 * 1200 in stock. The null mainPc doesn't matter while severalPcs is false.
 */
const DONE: SetupFacts = {
  staffCount: 3,
  pharmacyName: 'Osu Chemists',
  printerChosen: true,
  severalPcs: false,
  mainPc: null,
  stockItems: 1200,
  counted: 1200,
  unknownExpiryBatches: 0,
  pricesToReview: 0,
}

test('a pharmacy with one PC has six things to set up, and nothing left once all are done', () => {
  expect(setupChecklist(DONE).map(({ id }) => id)).not.toContain('mainPc')
  expect(setupItemsLeft(DONE)).toBe(0)
  // Several PCs bring in the mainPc step, which is open because DONE names no main PC.
  expect(setupItemsLeft({ ...DONE, severalPcs: true })).toBe(1)
})

test.each([
  ['staff', {}, '3 people can sign in.'],
  ['staff', { staffCount: 1 }, 'Only you so far. Add the people who work here.'],
  ['openingCount', { stockItems: 0, counted: 0 }, 'No Stock Items yet. Sell, or import your stock list.'],
  ['openingCount', { counted: 1100 }, '1,100 of 1,200 Stock Items counted so far.'],
  ['unknownExpiry', { unknownExpiryBatches: 1 }, '1 batch has no expiry yet.'],
  ['unknownExpiry', { unknownExpiryBatches: 2 }, '2 batches have no expiry yet.'],
  ['prices', { pricesToReview: 1 }, '1 price set at a Sale to look over.'],
])('%s with %j reads %s', (id, facts, text) => {
  const now = { ...DONE, ...facts }
  // The step is sure to be found, because only mainPc can be missing from the list and no row uses
  // it.
  const item = setupChecklist(now).find(one => one.id === id)!
  expect(setupItemStatusText(item, now)).toBe(text)
})
