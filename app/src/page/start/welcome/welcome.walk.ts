import { randomUUID } from 'node:crypto'
import { cutOff, openCloud, SIGNUP, type Trouble } from '@corvessa/testing/cloud'
import type { Walk } from '@corvessa/testing/walk'

const HOUR_MS = 3_600_000

const cloud = await openCloud()

/** Makes an owner with three pharmacies, and PCs in the first that exist in the made-up cloud alone. */
const openPharmacies = async () => {
  const { token, businessId } = await cloud.signUp()
  const { pharmacyName, phone } = SIGNUP
  const common = { pharmacyName, phone, region: 'greaterAccra', vat: null, pharmacist: null }
  cloud.accounts.addPharmacy(token, businessId, { ...common, town: 'Accra', area: 'Madina' })
  cloud.accounts.addPharmacy(token, businessId, { ...common, town: 'Tema', area: '' })
  const now = Date.now()
  const pcs = [
    { receiptPrefix: 'AA', name: 'Front till', lastSeenAt: now - HOUR_MS },
    { receiptPrefix: 'AB', name: null, lastSeenAt: now - 100 * HOUR_MS },
    { receiptPrefix: 'AC', name: 'Dispensary', lastSeenAt: now - 2 * HOUR_MS },
  ]
  cloud.accounts.pharmacies[0]?.pcs.push(
    ...pcs.map(pc => ({
      ...pc,
      deviceId: randomUUID(),
      publicKey: '',
      registeredAt: now,
      awaitingPickup: false,
      replaces: null,
      leaving: null,
      retirement: null,
    })),
  )
}

/** Every panel on the way into a pharmacy, from a PC that is in none. */
export const walk: Walk = {
  args: [`--cloud-url=${cloud.url}`],
  go: async (page, picture) => {
    const button = (name: string) => page.getByRole('button', { name })
    const heading = (name: string) => page.getByRole('heading', { name, exact: true }).waitFor()
    const says = (text: string) => page.getByRole('alert').filter({ hasText: text }).waitFor()
    const enter = () => page.keyboard.press('Enter')
    await openPharmacies()

    await heading('Sign up your pharmacy')
    await picture('welcome')
    await enter()
    await says('Some answers need a look.')
    await picture('welcome-signup-problems')
    await page.getByLabel('Business name').fill('Asafo Medical Stores Ltd')
    await page.getByLabel('Pharmacy name').fill('Asafo Chemists')
    await page.getByRole('combobox', { name: 'Region' }).click()
    await picture('welcome-signup-region')
    await page.keyboard.type('a')
    await enter()
    await page.getByLabel('Town').fill('Kumasi')
    await page.getByLabel('Pharmacy phone').fill('024 123 4567')
    await page.getByLabel('Your name').fill('Ama Mensah')
    await page.getByLabel('Email').fill(SIGNUP.email)
    await page.getByLabel('Password').fill('a long password')
    await page.getByLabel('Counter PIN', { exact: true }).fill('4071')
    await page.getByLabel('Counter PIN again').fill('4072')
    await page.getByRole('radiogroup').first().getByText('Yes').click()
    await page.getByRole('radiogroup').last().getByText('Yes').click()
    await page.getByLabel('VAT-registered since').fill('31/02/2020')
    await enter()
    await picture('welcome-signup-pins')
    await page.getByLabel('Counter PIN again').fill('4071')
    await enter()
    await picture('welcome-signup-registrations')
    await page.getByLabel('TIN').fill('P0012345678')
    await page.getByLabel('VAT-registered since').fill('01/02/2020')
    await page.getByLabel('Pharmacy Council registration number').fill('PC 1234')
    const held = Promise.withResolvers<null>()
    void cloud.next('/api/signup', () => held.promise)
    await enter()
    await button('Setting up this PC…').waitFor()
    await picture('welcome-signup-sending')
    held.resolve(null)
    await says('Corvessa can’t be reached.')
    await picture('welcome-signup-offline')
    await enter()
    await says('That email is signed up already.')
    await picture('welcome-signup-taken')

    await button('I’ve signed up before').click()
    await picture('welcome-signin')
    await page.getByLabel('Email').fill(SIGNUP.email)
    await page.getByLabel('Password').fill('not my password')
    await enter()
    await says('That email and password don’t match.')
    await picture('welcome-signin-refused')
    await page.getByLabel('Password').fill(SIGNUP.password)
    await enter()
    await heading('Which pharmacy is this PC in?')
    await picture('welcome-choose')

    await enter()
    await heading('Is this PC replacing one?')
    await picture('welcome-replace')
    await page.getByText('The others carry on as they are.').click()
    await page.getByLabel('What do you call this PC?').fill('A name that is longer than the forty characters')
    await enter()
    await says('A PC’s name is up to 40 characters')
    await picture('welcome-replace-add')

    await button('Add that Pharmacy').click()
    await heading(`Add another Pharmacy to ${SIGNUP.businessName}`)
    await picture('welcome-add-pharmacy')
    await page.getByRole('combobox', { name: 'Region' }).press('a')
    await page.getByLabel('Town').fill('Goaso')
    await page.getByLabel('Pharmacy phone').fill('024 123 4567')
    await page.getByRole('radiogroup').first().getByText('No').click()
    await page.getByRole('radiogroup').last().getByText('No').click()
    const clockAhead: Trouble = () => ({ status: 503, value: { error: 'clockAhead' } })
    void cloud.next('/api/owner/businesses', clockAhead)
    await enter()
    await says('Corvessa can’t add a Pharmacy just now.')
    await picture('welcome-add-pharmacy-failed')
    await enter()
    await heading(`${SIGNUP.pharmacyName}, Goaso`)
    await picture('welcome-pharmacy-added')
    await button('Back to sign in').click()

    await button('Add this one with a code').click()
    await heading('Add this PC with a code')
    await picture('welcome-pairing')
    cloud.trouble = cutOff
    await says('It keeps checking')
    await picture('welcome-pairing-offline')
    cloud.trouble = () => ({ status: 404, value: { error: 'unknownCode' } })
    await heading('This code has run out')
    await picture('welcome-pairing-gone')
    await cloud.close()
  },
}
