/*
 * Checks the wording of setting values by type and by setting, including values that no table or
 * list knows.
 */
import { expect, test } from 'vitest'
import { settingValueText } from './setting-value.ts'

/**
 * One PC and one pharmacist are known, so 'sold' and 'kofi' in the table below test ids that can't
 * be found.
 */
const known = {
  pcs: [{ deviceId: 'front', prefix: 'AB', name: null }],
  pharmacists: [{ staffMemberId: 'ama', name: 'Ama Mensah' }],
}

test.each([
  ['pharmacyPhone', '', 'none'],
  ['mainPc', null, 'none'],
  ['splitTillAtHandover', false, 'Off'],
  ['coverTargetDays', 21, '21 days'],
  ['soundOfTheBell', 1200, '1,200'],
  ['paymentLayout', 'inline', 'Under the basket, always showing'],
  ['paymentLayout', 'sideways', '“sideways”'],
  ['receiptPrinting', 'asked', 'When asked'],
  ['mainPc', 'front', 'PC AB'],
  ['mainPc', 'sold', 'A PC no longer in use'],
  ['superintendentPharmacistId', 'ama', 'Ama Mensah'],
  ['superintendentPharmacistId', 'kofi', 'someone'],
  ['pharmacyName', 'Osu Chemists', '“Osu Chemists”'],
  ['soundOfTheBell', ['ding', 'dong'], '“["ding","dong"]”'],
])('%s %j reads %s', (setting, value, text) => {
  // The table leaves out the prefix that setting names carry, and it is added here.
  expect(settingValueText(`pharmacy.${setting}`, value, known)).toBe(text)
})
