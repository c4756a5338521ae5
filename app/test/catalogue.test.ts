/** Products, groups, prices and changes of the catalogue, by somebody who never waits while each answer takes its time. */
import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { chanceOf, makeCatalogue } from '@corvessa/testing'
import { openBrowser } from '@corvessa/testing/counter-page'
import type { Browser, Locator } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { expectUsableInEveryWindow, press, scan, untilRead } from './counter.ts'
import { openToldPage } from './told-page.ts'

let browser: Browser
/**
 * Each test gets its own page and its own PC behind it. `counter.pc` reaches the records directly,
 * without the page: tests use it to check what was recorded, or to change something as another PC
 * would.
 */
let counter: Awaited<ReturnType<typeof openToldPage>>

beforeAll(async () => {
  browser = await openBrowser()
})
afterAll(() => browser?.close())

beforeEach(async () => {
  counter = await openToldPage(browser, { goods: ['Bitters', 'Shea butter'] })
  await counter.pc.core.loadMasterCatalogue(ghanaCatalogueFixture)
  await counter.page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
  // Answers are slowed after the page is ready, so that the start isn't slowed too. From here on a
  // press can come before the answer to the one before it, and a check of the records has to wait
  // for a sign of the answer on the page.
  counter.takes = 300
  // Vitest runs a function that beforeEach returns as the cleanup after the test.
  return () => counter.close()
})

const heading = (name: string) => counter.page.getByRole('heading', { name, exact: true }).waitFor()
/**
 * The whole text has to match, so “Saved.” isn't found in a longer sentence that begins with it.
 * `refused` below is content with a part of an alert's text.
 */
const said = (text: string) => counter.page.getByText(text, { exact: true }).waitFor()
const refused = (text: string) => counter.page.getByRole('alert').filter({ hasText: text }).waitFor()
const focused = (box: Locator) => box.and(counter.page.locator(':focus')).waitFor()
/**
 * Puts the focus on a button without pressing it, so that the key that follows does the work as it
 * would for somebody at the keyboard.
 */
const focus = (name: string) => counter.page.getByRole('button', { name, exact: true }).focus()

test('what is saved beside an unsaved class leaves it as it was chosen, and is said of its own product alone', async () => {
  const { page, pc } = counter
  const products = async () => (await pc.core.query({ type: 'products', filter: 'local' })).rows
  await press(page, 'Control+4')
  await said('Find a product and pick it to see its details.')
  await press(page, 'bitters', 'ArrowDown')
  await heading('Bitters')
  await page.getByRole('combobox', { name: 'Medicine Class' }).focus()
  // Two steps down choose class B, which isn't saved yet. The pin, the group and the reorder level
  // are saved around it, and the check below finds no class in the records while the box still
  // shows B.
  await press(page, 'ArrowDown', 'ArrowDown')
  await focus('Pinned')
  await press(page, 'Enter')
  await said('Saved. The sale screen’s tiles change at once.')
  await page.getByRole('checkbox', { name: 'Stomach' }).focus()
  await press(page, 'Space')
  await page.getByRole('checkbox', { name: 'Stomach', checked: true }).waitFor()
  await page.getByRole('textbox', { name: 'Reorder when stock falls to' }).focus()
  // Zero is below the allowed range and is refused. The Backspace then takes it out again before
  // 30 is typed.
  await press(page, '0', 'Enter')
  await refused('Type a whole number from 1 to 10000000.')
  await press(page, 'Backspace', '30', 'Enter')
  // The Clear button comes once there is a level to clear, so the records are read after the
  // answer and not during it.
  await page.getByRole('button', { name: 'Clear', exact: true }).waitFor()
  expect(await products()).toMatchObject([{ tile: 'pinned', reorderLevel: 30, medicineClass: null }, {}])
  await expectUsableInEveryWindow(page)

  expect(await page.getByRole('combobox', { name: 'Medicine Class' }).inputValue()).toBe('B')
  // More than one Save is on the page; the last belongs to the class, as the records show right
  // after.
  await page.getByRole('button', { name: 'Save', exact: true }).last().focus()
  await press(page, 'Enter')
  await said('Saved.')
  expect(await products()).toMatchObject([{ medicineClass: 'B', controlled: false }, {}])
  await page.getByRole('checkbox', { name: 'Controlled' }).focus()
  await press(page, 'Space')
  // The earlier “Saved.” was about the class. Once something else in that form changes, it would
  // be untrue of what the form now shows, so it goes at once.
  expect(await page.getByText('Saved.', { exact: true }).count()).toBe(0)

  await page.getByRole('searchbox').focus()
  await press(page, 'Escape', 'shea', 'ArrowDown')
  await heading('Shea butter')
  expect(await page.getByText('Saved.', { exact: true }).count()).toBe(0)
})

test('who only receives stock sees all of a product, and can change nothing', async () => {
  const { page, pc } = counter
  const { core } = pc
  // This role may sell and receive stock but not edit products. The one-time PIN serves for the
  // first sign-in and is then changed for one of her own.
  const { roleId } = await core.execute({ type: 'defineRole', name: 'Receiver', permissions: ['sell', 'receiveStock'] })
  const { staffMemberId } = await core.execute({
    type: 'addStaffMember',
    name: 'Yaa Boadu',
    roleIds: [roleId],
    oneTimePin: '8305',
  })
  await core.execute({ type: 'signIn', staffMemberId, pin: '8305' })
  await core.execute({ type: 'changePin', newPin: '7264' })
  // The sign-in went past the page, which still shows the earlier person until it is loaded again.
  await page.reload()
  await page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
  await press(page, 'Control+4')
  await page
    .getByRole('button', { name: /^Bitters/ })
    .first()
    .click()
  await said('Changing Local Products needs the “Edit Stock Item prices and settings” Permission.')
  await page.getByRole('checkbox', { name: 'Malaria', disabled: true }).waitFor()
  await press(page, 'Alt+n')
  expect(await page.getByRole('dialog').count()).toBe(0)
  // Counting doesn't wait. The disabled checkbox above shows that the details are drawn, so zero
  // means that nothing there can be used, not that nothing is there yet.
  expect(await page.locator('aside').locator('input, select, button').and(page.locator(':enabled')).count()).toBe(0)
  await expectUsableInEveryWindow(page)
})

test('an own product is added, unless the catalogue has one that looks like it', async () => {
  const { page, pc } = counter
  const local = async (text: string) => (await pc.core.query({ type: 'products', filter: 'local', text })).rows
  await press(page, 'Control+4')
  // Sent empty, the form asks for what is missing one thing at a time: the name first, then the
  // Base Unit, then the pack.
  await press(page, 'Alt+n', 'Enter')
  await refused('Type the name.')
  await press(page, 'Moringa', 'Tab', 'Tab', 'Tab', 'sachets', 'Tab', 'Enter')
  await refused('Type the Base Unit, like tablet.')
  await expectUsableInEveryWindow(page)
  // A word is chosen before the next Enter adds, and what follows waits for both.
  await press(page, 'sachets', 'Enter', 'Tab', 'box', 'Tab', 'Enter')
  await refused('“box” is typed, but nothing is picked.')
  await press(page, 'Enter', 'Enter')
  await refused('Type how many are in one box.')
  // The answer is lost, and the form is sent again.
  counter.loses = 'addLocalProduct'
  await press(page, '12', 'Enter')
  await refused('That couldn’t be recorded. Please try again.')
  await press(page, 'Enter')
  await heading('Moringa')
  const packLevels = [
    { name: 'sachet', baseUnits: 1 },
    { name: 'box', baseUnits: 12 },
  ]
  // One row is expected, so the form that was sent twice after the lost answer added one product.
  // The typed “sachets” is recorded as “sachet”, which is also the pack of size 1.
  expect(await local('moringa')).toMatchObject([{ baseUnit: 'sachet', packLevels, stockItem: null, kind: null }])

  await press(page, 'Alt+n')
  // The name lacks its last letter and the form is shortened, yet the catalogue's own Cetirizine
  // has to be offered before a second one is added beside it.
  await press(page, 'Cetirizin', 'Tab', '10mg', 'Tab', 'tabs', 'Enter', 'Tab', 'tab', 'Enter')
  await page.getByRole('button', { name: /Cetirizine 10mg tablet/ }).waitFor()
  await expectUsableInEveryWindow(page)
  await press(page, 'Alt+1')
  await page.getByRole('heading', { name: 'Stock Cetirizine 10mg tablet' }).waitFor()
  // Three decimals are more than a price can have, and they are refused rather than rounded. With
  // “4.50” typed instead, the price is recorded as 450, in hundredths.
  await press(page, 'Alt+2', '4.505', 'Enter')
  await refused('Type the selling price, like 12 or 12.50')
  await expectUsableInEveryWindow(page)
  await press(page, '4.50', 'Enter', 'Enter')
  await heading('Cetirizine 10mg')
  // Picking the catalogue's product has stocked that one, and nothing was added as a Local Product
  // on the way.
  expect(await local('cetirizin')).toEqual([])
  const { rows } = await pc.core.query({ type: 'products', filter: 'stocked', text: 'cetirizine' })
  expect(rows).toMatchObject([{ stockItem: { prices: [{ price: 450 }] } }])
})

test('a group is moved to the top, filled and named by keyboard', async () => {
  const { page, pc } = counter
  const names = async () => (await pc.core.query({ type: 'productGroups' })).map(({ name }) => name)
  const before = await names()
  await press(page, 'Control+6')
  await page.getByRole('tab', { name: 'Product Groups' }).click()
  await heading('Product Groups')
  const newName = page.getByRole('textbox', { name: 'New group’s name' })
  await newName.focus()
  // The name differs from an existing group's in its capitals alone, which isn't enough to make it
  // another name.
  await press(page, 'pain & FEVER', 'Enter')
  await refused('There is already a group with that name.')
  // Whoever moves a group then must not think that the move was refused.
  await page.getByRole('button', { name: `Move ${before[0]} down` }).click()
  await expect.poll(() => page.getByRole('alert').allTextContents()).toEqual(['', ''])
  // The records have to show the first move before the second is made, or the comparison with
  // `before` could pass without anything having moved.
  await expect.poll(names).not.toEqual(before)
  await untilRead(page) // sooner, a click on a row that has moved is for another row
  await page.getByRole('button', { name: `Move ${before[0]} up` }).click()
  await expect.poll(names).toEqual(before)
  await newName.focus()
  // The answer is lost, and the form is sent again.
  counter.loses = 'addProductGroup'
  // Control+a replaces the refused name that is still in the box. The group's name is taken once
  // the lost answer's change is recorded, so the same form sent again must be known as the same
  // request and not be refused as a duplicate.
  await press(page, 'Control+a', 'Baby care', 'Enter')
  await refused('The change couldn’t be saved. Please try again.')
  await press(page, 'Enter')
  await heading('Baby care')
  await said('Nothing in this group yet. Pick “Stocked here” or “Every Product” to add some.')

  // Faster than the records take: each press moves it on, and no older list puts it back.
  const up = page.getByRole('button', { name: 'Move Baby care up' })
  await up.focus()
  const shown = () => page.locator('.groups-list b').allTextContents()
  // The new group stands last, at index `before.length`, and each press moves it up by one. With
  // three groups before it, it would go from 3 to 2, 1 and 0. The place is checked straight after
  // the press, without waiting, because the list has to move ahead of the records.
  for (let place = before.length - 1; place >= 0; place--) {
    await press(page, 'Enter')
    expect((await shown()).indexOf('Baby care')).toBe(place)
  }
  // One press more at the top has nowhere to go. It must change nothing, and the button must keep
  // the focus.
  await press(page, 'Enter')
  await expect.poll(names).toEqual(['Baby care', ...before])
  expect(await shown()).toEqual(['Baby care', ...before])
  expect(await up.evaluate(button => button.matches(':focus'))).toBe(true)
  await expectUsableInEveryWindow(page)

  // Another PC has deleted a group meanwhile.
  await pc.core.execute({ type: 'deleteProductGroup', groupId: 'starter:malaria' })
  await page.getByRole('button', { name: 'Move Baby care down' }).focus()
  await press(page, 'Enter')
  await refused('The groups changed on another PC. Here they are as they are now: move it again.')
  // The refused move isn't carried out on the new list: Baby care is still first, and just Malaria
  // has gone.
  await expect.poll(shown).toEqual(['Baby care', ...before.filter(name => name !== 'Malaria')])

  await focus('Stocked here')
  await press(page, 'Enter')
  const bitters = page.getByRole('button', { name: 'Put Bitters in Baby care' })
  await bitters.focus()
  await press(page, 'Enter')
  // The button is a switch: once the product is in the group, the same place offers to take it
  // out.
  await page.getByRole('button', { name: 'Take Bitters out of Baby care', pressed: true }).waitFor()
  await page.getByRole('button', { name: /Baby care.*1 Product$/ }).waitFor()
  await expectUsableInEveryWindow(page)
  await page.getByRole('button', { name: 'Put Shea butter in Baby care' }).click()
  await page.getByRole('button', { name: /Baby care.*2 Products$/ }).waitFor()
  // The next product is ready for another press.
  await focus('In this group')
  await press(page, 'Enter')
  await page.getByRole('button', { name: 'Take Bitters out of Baby care' }).focus()
  await press(page, 'Enter')
  // The row with the focus goes away with its product. The focus passes to the next row instead of
  // being lost, so the next Enter would take out Shea butter.
  await focused(page.getByRole('button', { name: 'Take Shea butter out of Baby care' }))
  await page.getByRole('button', { name: /Baby care.*1 Product$/ }).waitFor()
  await page.getByRole('button', { name: /Stomach Starter/ }).click()
  await heading('Stomach')
  // The group is deleted behind the page, which still shows it and lets it be renamed. The refusal
  // then has to take it off the list as well.
  await pc.core.execute({ type: 'deleteProductGroup', groupId: 'starter:stomach' })
  await focus('Rename Stomach')
  await press(page, 'Enter', 'Tummy', 'Enter')
  await refused('That group isn’t here any more: it may have been deleted on another PC.')
  expect(await shown()).not.toContain('Stomach')
  await page.getByRole('button', { name: /Baby care 1 Product/ }).click()
  await focus('Delete Baby care')
  await press(page, 'Enter')
  await page.getByRole('alertdialog', { name: 'Delete Baby care?' }).waitFor()
  await untilRead(page) // sooner, an Enter belongs to the press that asked
  await press(page, 'Enter')
  // With Baby care gone from the top, the group that was first at the start is shown in its place.
  await heading(before[0]!)
  await focused(page.getByRole('searchbox'))
  expect(await names()).not.toContain('Baby care')
})

test('a large group hides nothing once a product was taken out of it', async () => {
  const { page, pc } = counter
  const { core } = pc
  const { groupId } = await core.execute({ type: 'addProductGroup', name: 'Baby care' })
  // The numbers run from 10 to 54, so each has two digits and the order by name is also the order
  // by number.
  const names = Array.from({ length: 45 }, (_, at) => `Soap ${at + 10}`)
  for (const name of names) {
    const packLevels = [{ name: 'bar', baseUnits: 1 }]
    const { productId } = await core.execute({ type: 'addLocalProduct', name, baseUnit: 'bar', packLevels })
    await core.execute({ type: 'setProductGroupMember', groupId, productId, member: true })
  }
  await press(page, 'Control+6')
  await page.getByRole('tab', { name: 'Product Groups' }).click()
  await page
    .getByRole('button', { name: /Baby care/ })
    .first()
    .click()
  const takeOut = (name: string) => page.getByRole('button', { name: `Take ${name} out of Baby care` })
  await takeOut('Soap 10').waitFor()
  await untilRead(page) // the list is read
  // A click that comes as the rows move up was aimed at "Soap 11". The row that is there now stays in the group.
  const clicked = takeOut('Soap 11').evaluate(button => {
    // Where Soap 11 is before anything moves. The promise isn't awaited yet: the watching has to
    // begin before the click below that takes out Soap 10.
    const { x, y } = button.getBoundingClientRect()
    return new Promise<void>(resolve => {
      const moved = new MutationObserver(() => {
        // Other changes of the page also end up here. The row still being at its old height means
        // that the list hasn't moved, so the watching goes on.
        if (button.getBoundingClientRect().y === y) return
        moved.disconnect()
        const at = { bubbles: true, cancelable: true, detail: 1, clientX: x, clientY: y }
        // The click goes to whatever lies at the old place now, in the very moment of the move.
        // That is the situation of a hand that had already aimed when the rows moved up.
        const there = document.elementFromPoint(x + 5, y + 5)
        for (const type of ['mousedown', 'click']) there?.dispatchEvent(new PointerEvent(type, at))
        resolve()
      })
      moved.observe(document, { childList: true, subtree: true })
    })
  })
  await takeOut('Soap 10').click()
  await clicked
  // One product of 45 is out. Had the late click counted as well, 43 would be left.
  await page.getByRole('button', { name: /Baby care.*44 Products$/ }).waitFor()
  // The dot stands for one character, so fewer than ten rows are still to be shown. The list after
  // the press has to be complete: the names without Soap 10, with Soap 11 and the row after it
  // both still there.
  await page.getByRole('button', { name: /^Show . more$/ }).click()
  const shown = page.locator('.groups-members b')
  await expect.poll(() => shown.allTextContents()).toEqual(names.slice(1))
  // The button has gone, and typing goes on in the search.
  await page.locator('input[type="search"]:focus').waitFor()
})

test('thirty merges are decided one by one, and a double press decides no second', async () => {
  const { page, pc } = counter
  const { products } = makeCatalogue(30, chanceOf(1))
  for (const { name, strength, form, baseUnit, packLevels } of products) {
    // The Local Products get the same facts as the products that the catalogue brings afterwards.
    // That likeness is what makes each of the thirty wait for a decision.
    const facts = { name, strength, form, baseUnit, packLevels: [...packLevels] }
    const { productId } = await pc.core.execute({ type: 'addLocalProduct', ...facts })
    const prices = [{ packLevel: packLevels[0]!.name, price: 500 }]
    await pc.core.execute({ type: 'addStockItem', productId, prices })
  }
  await pc.core.loadMasterCatalogue({ version: 'later', serial: 2, products })
  const waiting = async () => (await pc.core.query({ type: 'productMerges' })).total
  expect(await waiting()).toBe(30)

  await press(page, 'Control+4')
  await page.getByText('30 Local Products are now in the catalogue').waitFor()
  await press(page, 'Alt+m')
  await said('1–25 of 30')
  await expectUsableInEveryWindow(page)
  const first = page.getByRole('button', { name: /^Merge/ }).first()
  // After the first click another row may lie under the pointer. The second click must not decide
  // that one: 29 are left, not 28.
  await first.dblclick()
  await said('1–25 of 29')
  expect(await waiting()).toBe(29)

  // After a decision the list begins at its first page again, where nobody has looked at a row yet.
  await press(page, 'PageDown')
  await said('26–29 of 29')
  await untilRead(page) // sooner, a press was meant for the rows before
  await first.focus()
  await press(page, 'Enter')
  await said('1–25 of 28')
  await focused(page.getByRole('searchbox'))
  // Who goes on typing means the search, not the row that took the merged one's place.
  const [, { local } = { local: { name: '' } }] = (await pc.core.query({ type: 'productMerges' })).rows
  // Two Enters after the name must not merge the one row that the search leaves. The count of 28
  // right after shows that they didn't.
  await press(page, local.name, 'Enter', 'Enter')
  await said('1–1 of 1')
  expect(await waiting()).toBe(28)
  await page.getByRole('searchbox').fill('')
  await said('1–25 of 28')

  for (let left = 28; left > 0; left--) {
    // The line is awaited before the press, so that each press meets the list that the last
    // decision left. It reads “1–25 of 28” at first, and from 25 on both numbers fall together, as
    // in “1–24 of 24”.
    await said(`1–${Math.min(25, left)} of ${left}`)
    await first.focus()
    await press(page, 'Enter')
  }
  await said('Nothing to merge. Every Local Product here is merged, kept apart, or not in the catalogue.')
  const merged = (await pc.core.query({ type: 'entries' })).filter(({ type }) => type === 'productMerged')
  // The double click, the single press and the 28 presses of the loop make thirty merges, so none
  // was recorded twice.
  expect(merged).toHaveLength(30)
})

test('a price or pack that was decided elsewhere meanwhile is not said to be decided here', async () => {
  const { page, pc } = counter
  const { core } = pc
  // The first two products with more than one Pack Level. A price for each level of both gives the
  // four rows of the list, which means two levels each.
  const [first, second] = ghanaCatalogueFixture.products.filter(({ packLevels }) => packLevels.length > 1)
  for (const { productId, packLevels } of [first!, second!]) {
    const prices = packLevels.map(({ name }) => ({ packLevel: name, price: 1250 }))
    await core.execute({ type: 'addStockItem', productId, prices, atSale: true })
  }
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: /Prices to review/ }).click()
  await said('1–4 of 4')
  await expectUsableInEveryWindow(page)
  const { rows: seen } = await core.query({ type: 'pricesToReview' })
  // The first price is looked over behind the page, which goes on showing it. The press below then
  // falls on a row that is already settled and must not be told as a success.
  await core.execute({ type: 'markPricesReviewed', seen: seen.slice(0, 1) })
  await page
    .getByRole('button', { name: /Looked over/ })
    .first()
    .focus()
  await press(page, 'Enter')
  await refused('That price has changed, or was looked over already. The list now shows what is left.')
  await said('1–3 of 3')
  await page.getByRole('button', { name: 'Mark this page as looked over' }).focus()
  await untilRead(page)
  // This marks the rows that the page shows, so it waits until the list of three has been read and
  // not the one of four.
  await press(page, 'Enter')
  await said('3 prices marked as looked over.')

  // The doubled sizes are what the later catalogue proposes. The two products go in by their
  // changed versions, and the others as they were, so that nothing else comes up for review.
  const changed = [first!, second!].map(product => ({
    ...product,
    packLevels: product.packLevels.map(level => ({ ...level, baseUnits: level.baseUnits * 2 })),
  }))
  const others = ghanaCatalogueFixture.products.filter(product => product !== first && product !== second)
  await core.loadMasterCatalogue({ version: 'later', serial: 2, products: [...others, ...changed] })
  await press(page, 'Control+1')
  await page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
  // The catalogue's packs no longer agree with the stocked ones, so the scanned code doesn't
  // settle which pack is meant. From here the way leads to the review of Pack Levels.
  await scan(page, first!.barcodes[0]!.gtin)
  await page.getByText('Pick the pack by hand.').waitFor()
  await expectUsableInEveryWindow(page)
  await focus('Review Pack Levels')
  await press(page, 'Enter')
  await said('1–2 of 2')
  await expectUsableInEveryWindow(page)
  const { rows: changes } = await core.query({ type: 'packLevelChanges' })
  const { stockItemId, proposed: levels } = changes[0]!
  // The first change is accepted behind the page. “Keep ours” on its row then comes too late and
  // has to be refused, without undoing what was accepted.
  await core.execute({ type: 'acceptPackLevels', stockItemId, levels })
  const keep = page.getByRole('button', { name: /Keep ours$/ }).first()
  await keep.focus()
  await press(page, 'Enter')
  await refused("The catalogue's Pack Levels for this product changed again, or were decided already.")
  await said('1–1 of 1')
  // The list moves up after the refusal, so the first button now belongs to the other product.
  // Pressed sooner, it would be meant for the row before.
  await untilRead(page)
  await keep.focus()
  await press(page, 'Enter')
  await said(`${changes[1]!.name} ${changes[1]!.strength} keeps its own Pack Levels.`)
  // One declined change is recorded, for the second product. The refused press left none.
  expect(await core.query({ type: 'packLevelChanges', declined: true })).toMatchObject({ total: 1 })
})

test('a delivery is recorded in packs of the size that its form shows', async () => {
  const { page, pc } = counter
  const { core } = pc
  const product = ghanaCatalogueFixture.products.find(({ packLevels }) =>
    packLevels.some(level => level.name === 'box'),
  )!
  const prices = [{ packLevel: 'box', price: 1250 }]
  const { stockItemId } = await core.execute({ type: 'addStockItem', productId: product.productId, prices })
  // The catalogue doubles the sizes, but the stocked product keeps its own until they are
  // accepted. The delivery form is therefore filled in while the box still has the old size.
  const levels = product.packLevels.map(level => ({ ...level, baseUnits: level.baseUnits * 2 }))
  const others = ghanaCatalogueFixture.products.filter(other => other !== product)
  await core.loadMasterCatalogue({
    version: 'later',
    serial: 2,
    products: [...others, { ...product, packLevels: levels }],
  })
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Deliveries' }).click()
  await page.getByLabel('Supplier invoice number').waitFor()
  await press(page, 'INV-7', 'Tab', 'Tab', `${product.name} ${product.strength}`, 'Enter', '3', 'Enter', 'B1', 'Enter')
  await press(page, '31122030', 'Enter', '2', 'Enter')
  // The larger box is accepted between the filling in and the recording. Recorded without a word,
  // the three boxes would count for twice what the form showed.
  await core.execute({ type: 'acceptPackLevels', stockItemId, levels })
  await focus('Record Delivery')
  await press(page, 'Enter')
  await refused('Line 1: this Pack Level has changed meanwhile.')
  // The focus goes to the number of packs, which is what has to be looked at again. Recording a
  // second time agrees to the new size.
  await focused(page.getByLabel('Packs, line 1'))
  await focus('Record Delivery')
  await press(page, 'Enter')
  await said('Delivery recorded: 1 batch from invoice INV-7.')
  const box = levels.find(({ name }) => name === 'box')!
  // Three boxes are counted at the new size. If a box had held 10 and now held 20, the stock would
  // be 60 and not 30; and the refused first try has added nothing to it.
  expect(await core.query({ type: 'stockItemQuantity', stockItemId })).toBe(3 * box.baseUnits)
})
