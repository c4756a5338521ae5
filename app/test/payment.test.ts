/** From the float to the receipt: taking money for a basket, by keyboard and scanner alone. */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { openTill } from '@corvessa/testing'
import { openReceiptPrinter, type ReceiptPrinter } from '@corvessa/testing/paper'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { HardwareRequest } from '../src/shared/hardware.ts'
import { type Counter, expectUsable, press, scan, startCounter, untilRead, WINDOWS } from './counter.ts'
import { pageCore, setUpOwner } from './page-core.ts'

let userData: string
let counter: Counter
let printer: ReceiptPrinter
let page: Page
let pc: ReturnType<typeof pageCore>

/** Paracetamol is of class C, and amoxicillin of class A, which needs a patient. */
const [paracetamol, amoxicillin] = ['Paracetamol', 'Amoxicillin'].map(
  name => ghanaCatalogueFixture.products.find(product => product.name === name)!,
) as [(typeof ghanaCatalogueFixture.products)[0], (typeof ghanaCatalogueFixture.products)[0]]
const strip = paracetamol.barcodes.find(({ packLevel }) => packLevel === 'strip')!.gtin

const hears = (text: string | RegExp) => page.getByRole('alert').filter({ hasText: text }).waitFor()
const done = () => page.getByRole('dialog', { name: 'After the Sale' })
/** What was scanned while people paid is told before the sale is recorded. */
const completeWithoutScan = async () => {
  await hears(/^Not added to the basket: .+ Go back/)
  await untilRead(page)
  await press(page, 'Enter')
}
/** Checks the payment alone: the tiles behind it may cut a long word short. */
const expectUsableHere = async () => {
  for (const size of WINDOWS) {
    await page.setViewportSize(size)
    await expectUsable(page)
    const tooWide = await page.evaluate(() =>
      [...document.querySelectorAll('.step-place, .step-place .sides, .step-place section')]
        .filter(part => part.scrollWidth > part.clientWidth + 1)
        .map(part => part.className),
    )
    expect(tooWide).toEqual([])
  }
}
const lastSale = async () => (await pc.core.query({ type: 'tillSales' })).rows[0]
const kicks = () => printer.jobs.filter(job => Buffer.from(job).includes(Buffer.of(0x1b, 0x70))).length

const plugInPrinter = async () => {
  printer = await openReceiptPrinter()
  const request: HardwareRequest = {
    type: 'setHardware',
    setup: { printer: { kind: 'network', host: '127.0.0.1', port: printer.port }, paper: '80mm', drawerPin: 2 },
  }
  await page.evaluate(asked => corvessaWriter.call({ kind: 'hardware', request: asked }), request)
}

beforeAll(async () => {
  userData = await mkdtemp(path.join(tmpdir(), 'payment-'))
  counter = await startCounter(userData)
  page = counter.page
  pc = pageCore(page)
  await setUpOwner(page)
  for (const [{ productId }, packLevel] of [
    [paracetamol, 'strip'],
    [amoxicillin, 'capsule'],
  ] as const) {
    await pc.core.execute({ type: 'addStockItem', productId, prices: [{ packLevel, price: 5000 }] })
  }
  await plugInPrinter()
  await openTill(pc)
  await page.reload()
  await page.getByText('Tap a tile, type or scan').waitFor()
})
afterAll(async () => {
  await counter?.program.stop()
  await printer?.switchOff()
  await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

/** Closes the till. Whoever signs in then has to open one. */
const closeTill = async () => {
  await pc.core.execute({ type: 'closeTillSession', countedCash: 0 })
  await page.reload()
  await page.getByRole('button', { name: 'Ama Mensah' }).waitFor()
  await press(page, 'Enter', '4071', 'Enter')
  await page.getByRole('heading', { name: 'Open the till' }).waitFor()
}

test('the float opens the till and its drawer, and what was scanned meanwhile is in the basket', async () => {
  await closeTill()
  await scan(page, strip)
  await hears('That was a barcode, not an amount. Type the opening float.')
  await press(page, '150.505', 'Enter')
  await hears('Type the opening float')
  await expectUsableHere()
  await press(page, 'Backspace', 'Enter')
  await scan(page, strip)
  await page.getByText('1 line').waitFor()
  expect(await pc.core.query({ type: 'tillSession' })).toMatchObject({ openingFloat: 15_050 })
  expect(kicks()).toBe(1)
  await press(page, 'F1', 'Enter')
  await done().waitFor()
})

test('a sale is paid in parts; a scan is neither money nor a reference; F7 prints', async () => {
  const kicked = kicks()
  await scan(page, strip)
  await press(page, 'F5')
  await scan(page, strip)
  await hears('That was a barcode, not an amount.')
  await expectUsableHere()
  await press(page, '20', 'Enter', '10', 'Enter')
  await scan(page, strip)
  await hears('That was a barcode, not a MoMo Reference.')
  await press(page, '734', 'Enter')
  await page.getByText('Ref 734').waitFor()
  await expectUsableHere()
  // The second click falls on the part that has moved up.
  await page.getByRole('button', { name: /^Take back .* 20.00$/ }).dblclick()
  await page.getByText('Ref 734').waitFor()
  await press(page, '20', 'Enter', 'F1')
  await press(page, '5', 'F8', 'Osu  Clinic', 'Tab', 'c 0004', 'Enter', '0', 'Enter')
  await completeWithoutScan()

  await done().getByText('GHS 30.00').first().waitFor()
  await done().getByText('Buyer Details on the receipt: Osu Clinic, TIN C0004').waitFor()
  await done().getByText('Drawer opened. No receipt printed.').waitFor()
  const jobs = printer.jobs.length
  const keyboard = await page.context().newCDPSession(page)
  const now = Date.now() / 1000
  const pressF7 = (timestamp: number) =>
    keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'F7', timestamp })
  await pressF7(now)
  await done().getByRole('button', { name: 'Print a copy' }).waitFor()
  await pressF7(now + 0.3) // pressed twice, however long the first took
  await expectUsableHere()
  expect(printer.jobs).toHaveLength(jobs + 1)
  expect(Buffer.from(printer.jobs.at(-1)!).toString('latin1')).toContain('Osu Clinic')
  expect(kicks()).toBe(kicked + 1)
  expect(await lastSale()).toMatchObject({ cash: 4000, momo: 1000 })
})

test('a customer is added and buys on credit; over the limit a manager is asked; a scan picks nobody', async () => {
  await pc.core.execute({ type: 'addCreditAccount', name: 'Adom Transport', creditLimit: 4999 })
  await scan(page, strip)
  await press(page, 'F3')
  await page.getByText('Goes GHS 0.01 over the limit').waitFor()
  await scan(page, `1${strip.slice(1)}`)
  await hears('Pick an account')
  await expectUsableHere()
  await press(page, '1')
  await hears(/^Not added to the basket: “\d+”. Go back/)
  await untilRead(page)
  await press(page, '1', '1', 'Enter', 'Enter')
  await page.getByRole('heading', { name: /’s PIN$/ }).waitFor()
  await scan(page, strip)
  await hears('That was a barcode. Type what this box asks for.')
  await press(page, '4071', 'Enter')
  await hears(/Paracetamol 500mg. Go back/)
  await untilRead(page)
  await press(page, '1', '1', 'Enter', 'Enter', '4071', 'Enter')
  await done().getByText('Adom Transport now owes GHS 50.00').waitFor()

  await scan(page, strip)
  await press(page, 'F3', 'Efua')
  await page.getByRole('button', { name: 'Add “Efua” as a Credit Account' }).waitFor()
  await untilRead(page) // sooner nobody has read that there is none
  await press(page, 'Enter')
  await page.getByRole('button', { name: 'Efua', pressed: true }).waitFor()
  await press(page, 'Enter')
  await done().getByText('Efua now owes GHS 50.00').waitFor()
})

test('the account that the keys have picked is in sight, and a number in its name picks no other', async () => {
  for (const number of '2345678') await pc.core.execute({ type: 'addCreditAccount', name: `Zongo ${number}` })
  await scan(page, strip)
  await press(page, 'F3')
  await page.getByText('Zongo 8').waitFor()
  await press(page, 'ArrowUp')
  const last = page.getByRole('button', { name: 'Zongo 8', pressed: true })
  const hidden = await last.evaluate(
    row => row.getBoundingClientRect().bottom - row.parentElement!.getBoundingClientRect().bottom,
  )
  expect(hidden).toBeLessThan(1)
  await press(page, 'zongo 3')
  await scan(page, strip)
  await hears('Pick an account')
  await press(page, 'Enter')
  await completeWithoutScan()
  await done().getByText('Zongo 3 now owes GHS 50.00').waitFor()
})

test('what stands in the search is sold too: a scan without an Enter, and a count before a tile; a name is picked first', async () => {
  await scan(page, strip, [])
  await press(page, 'F1', '100', 'Enter')
  await done().getByText('Total GHS 50.00').waitFor()
  await press(page, '3')
  await page.getByRole('button', { name: 'Paracetamol 500mg, add one strip' }).click()
  await press(page, 'amox', 'F2')
  await hears('“amox” is typed, but nothing is picked.')
  await press(page, 'Escape', 'F1', 'Enter')
  await done().getByText('Total GHS 150.00').waitFor()
})

test('a sale is not recorded without what was scanned in vain until somebody has been told', async () => {
  await scan(page, strip)
  await scan(page, '4006381333931')
  await press(page, 'F1', '100', 'Enter', 'Enter')
  await hears('Not added to the basket: “4006381333931”. Go back, or complete this Sale as it is.')
  await untilRead(page)
  await press(page, 'Enter')
  await done().getByText('Total GHS 50.00').waitFor()

  // A double click is too quick to have read it. What comes in at a later scan is in the sale.
  const gtin = '5000159484695'
  await scan(page, strip)
  await scan(page, gtin)
  await press(page, 'F1')
  await page.getByRole('button', { name: 'Complete sale' }).dblclick()
  await hears(`Not added to the basket: “${gtin}”. Go back`)
  await press(page, 'Escape')
  await scan(page, gtin)
  await hears(`No product has barcode ${gtin}.`)
  await pc.core.execute({ type: 'linkBarcode', gtin, productId: paracetamol.productId, packLevel: 'strip' })
  await scan(page, gtin)
  await press(page, 'F1', 'Enter')
  await done().getByText('Total GHS 100.00').waitFor()
})

test('all that was scanned into a payment is told by name, and not what has come into the basket since', async () => {
  await scan(page, strip)
  await press(page, 'F1')
  await scan(page, amoxicillin.barcodes[0]!.gtin)
  await scan(page, strip)
  await hears('That was a barcode, not an amount.')
  // By heart, people begin to pay anew, and have read nothing before the Enter.
  await press(page, 'F1', '200', 'Enter')
  await hears(
    'Not added to the basket: Amoxicillin 500mg, one more Paracetamol 500mg. Go back, or complete this Sale as it is.',
  )
  await expectUsableHere()
  await press(page, 'Escape')
  await page.getByRole('button', { name: /^One more strip/ }).click()
  await hears(/^Not added to the basket: Amoxicillin 500mg.$/)
  await press(page, 'F1')
  await scan(page, '', ['Shift', 'F1', 'Enter']) // by heart, too
  await completeWithoutScan()
  await done().getByText('Total GHS 100.00').waitFor()
})

test('a note that was tapped is handed over, also when people are told first what is missing', async () => {
  await scan(page, strip)
  await press(page, 'F1')
  await scan(page, amoxicillin.barcodes[0]!.gtin)
  await page.getByRole('button', { name: /100.00/ }).click()
  await completeWithoutScan()
  await done().getByText('handed GHS 100.00').waitFor()
})

test('money typed before the payment is no count, and the next product’s count is no part of a MoMo Reference', async () => {
  await scan(page, strip)
  await press(page, '100', 'F1', 'Escape')
  await scan(page, strip)
  await press(page, 'F2', '3')
  await scan(page, strip)
  await hears('That was a barcode, not a MoMo Reference.')
  await untilRead(page)
  await press(page, '7781', 'Enter')
  await completeWithoutScan()
  await done().getByText('Total GHS 100.00, MoMo GHS 100.00').waitFor()
  await done().getByText('MoMo Reference 7781').waitFor()
})

test.each([
  ['F1', '50'],
  ['F2', '7781'],
  ['Escape', 'F1'],
  ['cetir', 'F1'],
])('a product that was typed as a MoMo Reference is missing, whoever goes on with %s', async (key, typed) => {
  await scan(page, strip)
  await press(page, 'F2', 'zinc', 'Enter', key, typed, 'Enter')
  await hears('Not added to the basket: “zinc”. Go back, or complete this Sale as it is.')
  await page.waitForTimeout(1100)
  await press(page, 'Enter')
  await done().getByText('Total GHS 50.00').waitFor()
})

test('a name that the ID from the SMS has replaced is no product that is missing', async () => {
  await scan(page, strip)
  await press(page, 'F2', 'Kojo', 'Enter')
  await hears('If it is a product, it isn’t in the basket.')
  await press(page, '7781', 'Enter')
  await done().getByText('MoMo Reference 7781').waitFor()
})

test('who notes the payer’s name as the MoMo Reference is asked about it once', async () => {
  await scan(page, strip)
  await press(page, 'F2', 'Ama', 'Enter')
  await hears('The ID in the SMS has digits.')
  await page.waitForTimeout(1100) // nobody reads it sooner
  await press(page, 'Enter')
  await done().getByText('MoMo Reference Ama').waitFor()
  await scan(page, strip)
  await press(page, 'F2', 'Kojo', 'Enter')
  await done().getByText('MoMo Reference Kojo').waitFor()
})

test('what is typed after too little money, or after another method, takes its place', async () => {
  await scan(page, strip)
  await press(page, 'F1', '20', 'Enter')
  await hears('That is less than what is due.')
  await press(page, '60', 'F2', 'F1', '100', 'Enter')
  await done().getByText('handed GHS 100.00').waitFor()
})

test('F3 pressed again, or Enter before anybody can have read the names, charges nobody', async () => {
  await pc.core.execute({ type: 'addCreditAccount', name: 'Abena', creditLimit: 4999 })
  await pc.core.execute({ type: 'addCreditAccount', name: 'Akosua' })
  await scan(page, strip)
  await press(page, 'F3', 'Enter')
  await untilRead(page)
  await press(page, 'F3')
  await hears('Pick an account')
  await press(page, '1')
  const approval = page.getByRole('heading', { name: 'Why?' })
  await approval.waitFor()
  await press(page, 'Escape')
  await approval.waitFor({ state: 'hidden' })
  // One is picked now.
  expect(await page.getByRole('alert').filter({ hasText: 'Pick an account' }).count()).toBe(0)
  await press(page, 'akos', 'Enter')
  await done().getByText('Akosua now owes GHS 50.00').waitFor()
})

test('a customer whom another PC has added first is there to be picked', async () => {
  await scan(page, strip)
  await press(page, 'F3', 'Yaw Darko')
  await page.getByRole('button', { name: 'Add “Yaw Darko” as a Credit Account' }).waitFor()
  await pc.core.execute({ type: 'addCreditAccount', name: 'Yaw Darko' })
  await untilRead(page)
  await press(page, 'Enter')
  await hears('There is already a Credit Account with that name.')
  await page.getByRole('button', { name: 'Yaw Darko', pressed: true }).waitFor()
  await press(page, 'Enter')
  await done().getByText('Yaw Darko now owes GHS 50.00').waitFor()
})

test('a prescription medicine needs its patient, its prescriber, and a pharmacist where the pharmacy says so', async () => {
  const owner = await pc.core.query({ type: 'session' })
  const staffMemberId = owner?.staffMemberId ?? ''
  await pc.core.execute({ type: 'setPharmacistRegistration', staffMemberId, number: 'PC 2417' })
  await press(page, 'amox', 'Enter', 'F1', 'Enter')
  await hears('Who is this medicine for? Pick a Patient, or add one.')
  await expectUsableHere()
  // The phone has no box of its own: typed after the name and Enter, it is the patient's all the same, and no doctor.
  await press(page, '024 555 0177', 'Enter')
  await hears('Who is this medicine for? Pick a Patient, or add one.')
  await press(page, 'Ama Darko', 'Enter', '024 555 0177', 'Enter')
  await page.getByText('024 555 0177, New Patient').waitFor()
  await page.getByText('Ama Darko', { exact: true }).waitFor()
  await press(page, '12', 'Enter')
  await hears('Which doctor or clinic wrote the prescription?')
  await page.getByRole('button', { name: 'Change', exact: true }).click()
  await press(page, 'Kwesi Boakye, 024 555 0190', 'Enter', 'Backspace', 'Backspace', 'Dr Owusu', 'Enter', 'F2')
  await page.getByRole('button', { name: 'Payment received' }).waitFor()
  await untilRead(page) // sooner, an Enter belongs to the one before: nobody has seen the SMS yet
  await press(page, 'Enter')
  await done().getByText('Dispensed for Kwesi Boakye, No pharmacist').waitFor()
  await done().getByText('No MoMo Reference yet').waitFor()

  await pc.core.execute({ type: 'setPharmacySettings', requirePharmacistForClassA: true })
  // This counter hears of it when a sale is refused, and offers "No prescription" no more.
  await press(page, 'amox', 'Enter', 'F1', 'F6')
  await untilRead(page) // sooner, an Enter belongs to the one before
  await press(page, 'Enter')
  await hears('This needs a prescription: the patient and the prescriber.')
  await page.getByRole('button', { name: 'No prescription' }).waitFor({ state: 'detached' })
  await press(page, 'F6')
  await hears('Controlled medicines need a prescription')
  await press(page, 'kwesi', 'Enter', 'ArrowDown', 'Enter', 'Enter', '4072', 'Enter')
  await hears('That isn’t the right PIN. 4 tries left.')
  await expectUsableHere()
  await scan(page, strip)
  await press(page, '4071', 'Enter')
  await page.getByText('For Kwesi Boakye, Dr Owusu').waitFor()
  await expectUsableHere()

  // More of it than the pharmacist has seen needs their PIN again.
  await press(page, 'Escape', 'Escape', 'Escape', 'Escape', 'Escape', '5 amox', 'Enter', 'F1', 'Enter', 'Enter')
  await page.getByText('6 capsules').waitFor()
  await press(page, '4071', 'Enter', 'Enter')
  await page.getByText('For Kwesi Boakye, Dr Owusu').waitFor()
  await untilRead(page) // sooner, an Enter belongs to the PIN
  await press(page, 'Enter')
  await completeWithoutScan() // into the PIN
  await done().getByText('Dispensed for Kwesi Boakye, Pharmacist Ama Mensah').waitFor()
})

test('with the printer off the sale stands, and says what is missing', async () => {
  await printer.switchOff()
  await scan(page, strip)
  await press(page, 'Enter', 'Enter')
  await done().getByText('The printer didn’t answer.').waitFor()
  await done().getByRole('button', { name: 'Try again' }).waitFor()
  expect(await lastSale()).toMatchObject({ cash: 5000 })
  await plugInPrinter()
})

test('a till whose drawer opens at the second try goes on with Enter', async () => {
  await closeTill()
  await printer.switchOff()
  await press(page, '200', 'Enter')
  await page.getByRole('button', { name: 'Carry on' }).waitFor()
  await plugInPrinter()
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByText('Drawer opened.').waitFor()
  await press(page, 'Enter')
  await page.getByText('Tap a tile, type or scan').waitFor()
})

test('a till is open though the printer hangs, and whoever opened it carries on', async () => {
  await closeTill()
  printer.habits.jammed = true
  const testPrint: HardwareRequest = { type: 'testPrint' }
  await page.evaluate(request => corvessaWriter.call({ kind: 'hardware', request }), testPrint)
  await press(page, '200', 'Enter')
  await page.getByText('Opening the drawer…').waitFor()
  await press(page, 'Enter')
  await page.getByText('Tap a tile, type or scan').waitFor()
  printer.habits.jammed = false
})

const payInTheFoot = async () => {
  await pc.core.execute({ type: 'setPharmacySettings', paymentLayout: 'inline', requirePharmacistForClassA: false })
  await page.reload()
  await page.getByText('Tap a tile, type or scan').waitFor()
}

test('in the foot of the basket a note that is tapped pays at once', async () => {
  await payInTheFoot()
  await scan(page, strip)
  await page.getByText('1 line').waitFor()
  await expectUsableHere()
  await press(page, 'F1')
  await expectUsableHere()
  await press(page, 'Escape')
  await page.getByRole('button', { name: /100.00/ }).click()
  await done().getByText('GHS 50.00').first().waitFor()
  await expectUsableHere()

  // Money that was typed into the search is no count of the next customer's first tile.
  await scan(page, strip)
  await page.getByText('1 line').waitFor()
  await press(page, '50', 'F1', 'Enter')
  await done().getByText('GHS 50.00').first().waitFor()
  await page
    .getByRole('button', { name: /^Paracetamol/ })
    .first()
    .click()
  await page.getByRole('complementary', { name: 'Basket' }).locator('.sum').getByText('50.00').waitFor()
  await press(page, 'Escape')
})

test.each([
  [/200.00/, 'Paracetamol 500mg, add one strip', 'handed GHS 200.00'],
  [/Exact/, 'One more strip of Paracetamol 500mg', 'Total GHS 100.00'],
])('in the foot of the basket nothing is missing after a tap on %s and on “%s”', async (note, adds, paid) => {
  await payInTheFoot()
  await scan(page, strip)
  await press(page, 'F1')
  await scan(page, strip)
  await page.getByRole('button', { name: note }).click()
  const told = page.getByRole('alert').filter({ hasText: 'one more Paracetamol 500mg. Go back' })
  await told.waitFor()
  await page.getByRole('button', { name: adds }).click()
  await told.waitFor({ state: 'detached' })
  await press(page, 'Enter')
  await done().getByText(paid).waitFor()
  expect(await lastSale()).toMatchObject({ total: 10_000 })
})

test('a note that was tapped is handed over, also when the prescription comes first', async () => {
  await payInTheFoot()
  await press(page, 'amox', 'Enter')
  await page.getByText('1 line').waitFor()
  await page.getByRole('button', { name: /100.00/ }).click()
  await page.getByRole('button', { name: 'No prescription' }).waitFor()
  await press(page, 'F6', 'Enter')
  await done().getByText('handed GHS 100.00').waitFor()
})

test('whoever goes back to the basket’s lines from its foot types no cash, and what was paid already stays', async () => {
  await payInTheFoot()
  const basket = page.getByRole('complementary', { name: 'Basket' })
  await scan(page, strip)
  await basket.getByText('1 line').waitFor()
  await press(page, 'F5')
  await basket.locator('.sum').getByText('Still to pay').waitFor()
  await press(page, '20', 'Enter')
  await page.getByRole('button', { name: /^Type a new quantity of strip/ }).click()
  await press(page, '3', 'Enter')
  await basket.locator('.sum').getByText('130.00').waitFor()
  await expectUsableHere()
  await page.getByRole('button', { name: 'Take back the Cash part of GHS 20.00' }).waitFor()
  await press(page, 'F2')
  await page.getByRole('textbox', { name: 'Find a product' }).click()
  await press(page, 'amox', 'Enter')
  await basket.getByText('2 lines').waitFor()
  await press(page, 'F1')
  await page.getByRole('button', { name: 'No prescription' }).waitFor()
  await press(page, 'F6')
  await page.getByRole('button', { name: 'Take back the Cash part of GHS 20.00' }).waitFor()
  await press(page, 'Enter')
  await done().or(page.getByLabel('After the Sale')).first().waitFor()
  expect(await lastSale()).toMatchObject({ total: 20_000, cash: 20_000 })
})
