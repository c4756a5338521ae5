import path from 'node:path'
import { openBrowser, pageAddress, showPage } from '@corvessa/testing/counter-page'
import type { Browser, Page } from 'playwright-core'
import { build } from 'vite'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { expectUsable, placeOf, press, scan, untilRead } from './counter.ts'

const files = new Map<string, string | Buffer>()
let browser: Browser
let page: Page

beforeAll(async () => {
  const built = await build({
    configFile: path.join(import.meta.dirname, '../vite.config.ts'),
    root: path.join(import.meta.dirname, 'widgets'),
    logLevel: 'warn',
    build: { write: false },
  })
  if (!('output' in built)) throw new Error('The widgets were not built.')
  for (const file of built.output) {
    files.set(file.fileName, file.type === 'chunk' ? file.code : Buffer.from(file.source))
  }
  browser = await openBrowser()
})
afterAll(() => browser?.close())

beforeEach(async () => {
  page = await showPage(browser, async file => files.get(file) ?? '')
  await page.goto(pageAddress('index.html'))
  await page.getByRole('heading', { name: 'Widgets' }).waitFor()
  return () => page.close()
})

const below = () => page.getByLabel('Below')
const said = () => page.getByLabel('Said').textContent()
/** Lets an answer come, and waits until it is drawn. */
const arrive = () =>
  page.evaluate(() => {
    globalThis.arrive()
    return new Promise<void>(resolve => requestAnimationFrame(() => setTimeout(resolve)))
  })

test('what is typed ahead of a dialog goes into it, and the rest into the screen below', async () => {
  await below().focus()
  await press(page, 'F4', '2', '4072', 'Enter', '2', '4071', 'Enter', 'par')
  expect(await below().inputValue()).toBe('')
  await arrive()
  expect(await page.getByRole('dialog').locator('output').textContent()).toBe('24072')
  await arrive()
  expect(await page.getByRole('dialog').locator('output').textContent()).toBe('24071')
  await arrive()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await press(page, 'a')
  expect(await said()).toBe('approved by Kofi')
  expect(await below().inputValue()).toBe('para')
})

test('Tab and Space that are typed ahead of a dialog press the next button below', async () => {
  await below().focus()
  await press(page, 'F4', '24071', 'Enter', 'Tab', ' ')
  await arrive()
  await page.getByRole('dialog').getByText('24071').waitFor()
  await arrive()
  await page.getByRole('dialog', { name: 'Pay out cash' }).waitFor()
})

test('an Enter that comes before the list acts on the list', async () => {
  await page.getByLabel('Search').focus()
  await press(page, 'p', 'Enter')
  expect(await page.getByLabel('Picked').textContent()).toBe('')
  await arrive()
  await page.getByLabel('Picked').getByText('Paracetamol').waitFor()
})

test('a question is answered by its own keys, not by the one that asked it', async () => {
  const question = page.getByRole('alertdialog', { name: 'There is an ongoing sale. Are you sure?' })
  for (const [keys, answer] of [
    [['Enter'], 'confirmed'],
    [['Escape'], 'cancelled'],
    [['Shift+Tab', 'Enter'], 'cancelled'],
  ] as const) {
    await below().focus()
    await press(page, 'Enter')
    await question.waitFor()
    await expectUsable(page)
    await press(page, ...keys)
    await question.waitFor({ state: 'detached' })
    expect(await said()).toBe(answer)
    expect(await below().evaluate(field => field.matches(':focus'))).toBe(true)
  }
  await press(page, 'Enter')
  await page.mouse.click(5, 5)
  await question.waitFor({ state: 'detached' })
})

test('a form over the screen stays when somebody presses beside it', async () => {
  await page.getByRole('button', { name: 'Open the form' }).click()
  const form = page.getByRole('dialog', { name: 'Pay out cash' })
  await expectUsable(page)
  await page.mouse.click(5, 5)
  expect(await form.getByLabel('For what').evaluate(field => field.matches(':focus'))).toBe(true)
  await press(page, 'Enter')
  await form.waitFor({ state: 'detached' })
  expect(await said()).toBe('paid out')
})

test('the hints of Control stay while it is held down, wherever the focus goes', async () => {
  const areShown = () => page.evaluate(() => document.documentElement.hasAttribute('data-ctrl'))
  await below().focus()
  await page.keyboard.down('Control')
  await page.getByLabel('Amount').focus()
  expect(await areShown()).toBe(true)
  await page.keyboard.up('Control')
  expect(await areShown()).toBe(false)
})

test('a choice is picked by how it begins, or from the list', async () => {
  const picker = page.getByRole('combobox', { name: 'Pack' })
  const after = async (...keys: string[]) => {
    await press(page, ...keys)
    return picker.inputValue()
  }
  await picker.focus()
  expect(await after('b')).toBe('Bandage')
  expect(await after('b')).toBe('Bottle')
  expect(await after('x')).toBe('Bottle')
  expect(await after('Space', 'ArrowDown')).toBe('Bottle')
  await expectUsable(page)
  expect(await after('ArrowDown', 'Enter')).toBe('Ampoule')
  expect(await after('ArrowUp', 's', 'Escape')).toBe('Ampoule')
  expect(await after('bottle')).toBe('Bottle')
})

test('an amount is typed wherever the focus is, or pressed', async () => {
  const amount = page.getByLabel('Amount')
  await press(page, '12.5')
  await page.getByRole('button', { name: 'Delete' }).click()
  await page.getByRole('button', { name: '7' }).click()
  await press(page, '5')
  expect(await amount.inputValue()).toBe('12.75')
  // A refused amount stands selected.
  await amount.selectText()
  for (const digit of ['8', '0']) await page.getByRole('button', { name: digit }).click()
  expect(await amount.inputValue()).toBe('80')
})

const amountBox = () => page.getByLabel('Amount')
/** Clicks behind the number, where the browser puts the caret at its end. */
const clickBehind = async () => {
  const { width, height } = await placeOf(amountBox())
  await amountBox().click({ position: { x: width - 12, y: height / 2 } })
}

/** What is done to a box that holds 11 and hasn't the focus, and what it holds once 1 and 2 are typed then. */
const ANEW: Record<string, [happens: () => Promise<void>, holds: string]> = {
  'is clicked': [clickBehind, '12'],
  'is tapped': [
    async () => {
      const { x, y, width, height } = await placeOf(amountBox())
      const screen = await page.context().newCDPSession(page)
      const touchPoints = [{ x: x + width - 12, y: y + height / 2 }]
      await screen.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints })
      await screen.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
      await amountBox().and(page.locator(':focus')).waitFor()
    },
    '12',
  ],
  'is clicked, and clicked again to correct it': [
    async () => {
      await clickBehind()
      await page.waitForTimeout(600) // no double click
      await clickBehind()
    },
    '1112',
  ],
  'was just typed, and is clicked': [
    async () => {
      await press(page, 'Tab')
      await amountBox().focus()
      await press(page, 'End', '5')
      await clickBehind()
    },
    '12',
  ],
  'is clicked once it was typed and taken': [
    async () => {
      await amountBox().focus()
      await press(page, '5', 'Enter')
      await clickBehind()
    },
    '12',
  ],
  'is clicked where it stands selected': [
    async () => {
      await amountBox().selectText()
      const { x, y, height } = await placeOf(amountBox())
      await page.mouse.click(x + 20, y + height / 2)
    },
    '12',
  ],
  'has its last digit selected by dragging': [
    async () => {
      const { x, y, width, height } = await placeOf(amountBox())
      const lastDigit = await amountBox().evaluate((box: HTMLInputElement) => {
        const ink = document.createElement('canvas').getContext('2d')!
        const { font, paddingLeft, borderLeftWidth } = getComputedStyle(box)
        ink.font = font
        return Number.parseFloat(paddingLeft) + Number.parseFloat(borderLeftWidth) + ink.measureText('1').width
      })
      await page.mouse.move(x + width - 12, y + height / 2)
      await page.mouse.down()
      await page.mouse.move(x + lastDigit, y + height / 2, { steps: 5 })
      await page.mouse.up()
    },
    '112',
  ],
  'is clicked, and a dialog comes in between': [
    async () => {
      await clickBehind()
      await page.getByRole('button', { name: 'Open the form' }).evaluate((button: HTMLElement) => button.click())
      await page.getByRole('dialog').waitFor()
      await press(page, 'Escape')
      await page.getByRole('dialog').waitFor({ state: 'detached' })
    },
    '12',
  ],
}

test.each(Object.entries(ANEW))('a number that %s is written anew, or gone on with', async (_, [happens, holds]) => {
  await amountBox().fill('11')
  await below().focus()
  await happens()
  await press(page, '1', '2')
  expect(await amountBox().inputValue()).toBe(holds)
})

test('a number that is clicked is written anew by the keys on the screen, too', async () => {
  await amountBox().fill('1')
  await below().focus()
  await clickBehind()
  const pressKeys = async (...names: string[]) => {
    for (const name of names) await page.getByRole('button', { name, exact: true }).click()
  }
  await pressKeys('1', '2')
  expect(await amountBox().inputValue()).toBe('12')
  await clickBehind()
  await pressKeys('3')
  expect(await amountBox().inputValue()).toBe('3')
})

test('a number is kept when it can be, and stays as typed when it could not', async () => {
  const level = page.getByLabel('Reorder level')
  const save = page.getByRole('button', { name: 'Save' })
  expect(await save.isDisabled()).toBe(true)
  for (const wrong of ['0', '2.5', ' ']) {
    await level.fill(wrong)
    await press(page, 'Enter')
    await page.getByText('Type a whole number from 1 to 1000.').waitFor()
  }
  await level.fill('13')
  await press(page, 'Enter')
  await page.getByText('Not saved yet. Your number is still here: try again.').waitFor()
  expect(await level.inputValue()).toBe('13')
  await level.fill('40')
  await press(page, 'Enter')
  await page.getByText('Not saved yet.').waitFor({ state: 'detached' })
  expect(await save.isDisabled()).toBe(true)
  await page.getByRole('button', { name: 'Clear' }).click()
  expect(await level.inputValue()).toBe('')
})

const showList = async (kind: 'list' | 'pages' | 'table') => {
  await page.goto(pageAddress(`index.html#${kind}`))
  await page.reload()
  await page.getByRole('heading', { name: 'Stock' }).waitFor()
}
const rows = () => page.getByRole('group', { name: 'Stock' }).getByRole('button')
const shows = (text: string) => page.getByText(text, { exact: true }).waitFor()

test('a list grows, and shows only what answers the words that stand in its search', async () => {
  await showList('list')
  await arrive()
  await shows('30 of 65')
  await page.getByRole('button', { name: 'Show 30 more' }).focus()
  await press(page, 'Enter')
  await arrive()
  await shows('60 of 65')
  await press(page, 'Enter')
  await arrive()
  await shows('65 of 65')

  // The arrow is meant for the tablets, though the syrups still stand there.
  await page.getByRole('searchbox').focus()
  await press(page, 't', 'a', 'ArrowDown')
  await arrive()
  await shows('65 of 65')
  await arrive()
  await page.locator(':focus').getByText('Tablet 34').waitFor()
  await shows('30 of 32')
  await expectUsable(page)
  await page.getByRole('button', { name: 'Show 2 more' }).click()
  await arrive()
  await shows('32 of 32')
  await page.getByRole('button', { name: 'Count' }).click()
  expect(await page.getByLabel('Notice').textContent()).toBe('')
  await arrive()
  await page.getByLabel('Notice').getByText('Counted.').waitFor()
  expect(await rows().count()).toBe(32)
})

test('a list that can’t be read says so, lets go of what waited for it, and is read again', async () => {
  await showList('list')
  await arrive()
  await page.getByRole('searchbox').fill('off')
  await press(page, 'ArrowDown')
  await arrive()
  await page.getByRole('alert').getByText('This list couldn’t be read just now.').waitFor()
  await expectUsable(page)
  await page.getByRole('button', { name: 'Count' }).click()
  await arrive()
  await page.getByLabel('Notice').getByText('Counted.').waitFor()
  await page.getByRole('searchbox').focus()
  await press(page, 'Escape')
  await arrive()
  await shows('30 of 65')
  await page.getByRole('searchbox').fill('no')
  await arrive()
  await shows('Nothing matches. Try other words, or clear the filters.')
})

test('pages are turned by keyboard, and a filter begins at the first', async () => {
  await showList('pages')
  await arrive()
  await shows('1–30 of 65')
  await press(page, 'PageDown')
  await arrive()
  await shows('31–60 of 65')
  await press(page, 'PageDown')
  await arrive()
  await shows('61–65 of 65')
  await expectUsable(page)
  await press(page, 'PageDown', 'PageUp')
  await arrive()
  await shows('31–60 of 65')
  await page.getByRole('searchbox').fill('tab')
  await arrive()
  await shows('1–30 of 32')
})

test('rows are read from the top when something else is asked for, and stay where they are when read again', async () => {
  const scrolled = () => page.getByRole('group', { name: 'Stock' }).evaluate(place => place.scrollTop)
  const scroll = () => page.getByRole('group', { name: 'Stock' }).evaluate(place => place.scrollTo(0, 400))
  for (const kind of ['list', 'pages'] as const) {
    await showList(kind)
    await arrive()
    await shows(kind === 'list' ? '30 of 65' : '1–30 of 65')
    await scroll()
    await page.getByRole('button', { name: 'Count' }).click()
    await arrive()
    await page.getByLabel('Notice').getByText('Counted.').waitFor()
    expect(await scrolled()).toBe(400)
    await page.getByRole('searchbox').fill('tab')
    await arrive()
    await shows(kind === 'list' ? '30 of 32' : '1–30 of 32')
    expect(await scrolled()).toBe(0)
  }
  await page.getByRole('searchbox').fill('')
  await arrive()
  await shows('1–30 of 65')
  await scroll()
  await press(page, 'PageDown')
  await arrive()
  await shows('31–60 of 65')
  expect(await scrolled()).toBe(0)
})

test('rows to compare are a table, of which a press anywhere on a row picks it', async () => {
  await showList('table')
  await arrive()
  await arrive()
  await shows('1–30 of 65')
  const table = page.getByRole('table', { name: 'Stock' })
  expect(await table.getByRole('columnheader').allTextContents()).toEqual(['Product', 'On hand', 'Short by'])
  const third = page.getByRole('row', { name: 'Syrup 3 7 bottles 777' })
  const picked = () => table.getByRole('button', { pressed: true }).allTextContents()
  await third.click({ position: { x: 700, y: 10 }, force: true })
  expect(await picked()).toEqual(['Syrup 3'])
  await press(page, 'ArrowDown')
  expect(await picked()).toEqual(['Syrup 4'])
  expect(await page.locator(':focus').textContent()).toBe('Syrup 4')
  await page.getByLabel('Counted').focus()
  await press(page, 'ArrowDown', 'ArrowDown')
  expect(await picked()).toEqual(['Syrup 4'])
  await expectUsable(page)
})

test('what a list was narrowed to holds while what there is to choose from is still being read', async () => {
  await showList('table')
  await arrive()
  await arrive()
  await page.getByRole('combobox', { name: 'Show' }).selectOption('Cough and cold')
  await arrive()
  await shows('1–30 of 33')
  await page.getByRole('button', { name: 'Open again' }).click()
  // The groups have been asked for first, and their answer takes longer than that of the list.
  await page.evaluate(() => globalThis.arriveLast())
  await shows('1–30 of 33')
  await arrive()
  await page.getByRole('button', { name: 'Clear Show' }).getByText('').waitFor()
  await shows('1–30 of 33')
  await page.getByRole('button', { name: 'Clear filters' }).dblclick()
  await arrive()
  await shows('1–30 of 65')
  // The button is gone, and typing goes on in the search.
  await page.getByRole('searchbox').and(page.locator(':focus')).waitFor()
})

test('a list is saved as a file, and says how that went', async () => {
  await showList('list')
  await arrive()
  const save = page.getByRole('button', { name: 'Save as CSV' })
  await save.click()
  expect(await page.getByRole('button', { name: 'Saving…' }).isDisabled()).toBe(true)
  await arrive()
  await shows('Saved 65 rows as a CSV file.')
  for (const [text, says] of [
    ['full', 'The file couldn’t be saved there. Try another folder.'],
    ['not now', ''],
  ] as const) {
    await page.getByRole('searchbox').fill(text)
    await arrive()
    await shows('Nothing matches. Try other words, or clear the filters.')
    await save.click()
    await arrive()
    await save.waitFor()
    expect(await page.getByRole('alert').allTextContents()).toEqual(says ? [says] : [])
    expect(await page.getByText('Saved 65 rows').count()).toBe(0)
  }
})

test('days are picked from a few, or typed', async () => {
  await showList('list')
  await arrive()
  await page.getByRole('combobox', { name: 'When' }).selectOption('Pick days')
  const from = page.getByLabel('From')
  await from.focus()
  for (const [typed, says] of [
    ['31042026', 'That date doesn’t exist. Type it as dd/mm/yyyy.'],
    ['05100999', 'That date doesn’t exist. Type it as dd/mm/yyyy.'],
    ['010228', 'Type the whole date as dd/mm/yyyy, with four digits for the year.'],
  ] as const) {
    await press(page, 'Control+a', typed, 'Tab')
    await shows(says)
    await expectUsable(page)
    await from.focus()
  }
  await press(page, 'Control+a', '05102026', 'Tab', '04102026', 'Tab')
  expect(await from.inputValue()).toBe('05/10/2026')
  await shows('Use 5 Oct 2026 or a later date.')
  // Whoever goes back over the stroke corrects the day and the month.
  await from.focus()
  await press(page, 'End', ...Array(5).fill('ArrowLeft'), 'Backspace', 'Backspace', 'Backspace', '711')
  expect(await from.inputValue()).toBe('07/11/2026')
  await page.getByRole('button', { name: 'Clear When' }).click()
  expect(await from.count()).toBe(0)
})

const showChanges = async () => {
  await page.goto(pageAddress('index.html#changes'))
  await page.reload()
  await page.getByRole('heading', { name: 'Changes' }).waitFor()
  await arrive()
  await page.getByText('Aspirin', { exact: true }).waitFor()
}
/** Sets whether the records can't be reached. */
const shut = (now: boolean) =>
  page.evaluate(is => {
    globalThis.shut = is
  }, now)

test('what could not be read says so, and is read again', async () => {
  await showChanges()
  expect(await page.getByText('Till Sessions').count()).toBe(0)
  await shut(true)
  await arrive()
  await page.getByRole('alert').getByText('This couldn’t be read just now.').waitFor()
  await shut(false)
  await page.getByRole('button', { name: 'Try again' }).click()
  await arrive()
  await shows('Till Sessions')
})

test('a setting shows at once what was chosen, and goes back when it is refused', async () => {
  await showChanges()
  await arrive()
  const splits = page.getByRole('checkbox', { name: 'Split at handovers' })
  await splits.check()
  await shows('Saving…')
  await shut(true)
  await arrive()
  await page.getByRole('alert').getByText('That couldn’t be saved. Please try again.').waitFor()
  expect(await splits.isChecked()).toBe(false)
  await shut(false)
  await splits.press('Space')
  await splits.press('Space') // one at a time
  await arrive()
  await arrive()
  await shows('Saved')
  expect(await splits.isChecked()).toBe(true)
})

test('a form sends what was typed, and puts nothing back that another PC changed', async () => {
  await showChanges()
  await arrive()
  await page.getByRole('button', { name: 'Change the Supplier' }).click()
  await expectUsable(page)
  await press(page, 'Control+a', 'Backspace', 'Enter')
  await page.getByRole('alert').getByText('A Supplier has a name.').waitFor()
  await press(page, 'Volta')
  await page.getByRole('button', { name: 'Another PC' }).click()
  await page.getByLabel('Phone').and(page.locator('[value="030 2"]')).waitFor()
  const pays = page.getByLabel('Pays')
  await pays.focus()
  await press(page, 'ca')
  expect(await pays.inputValue()).toBe('cash')
  await press(page, 'ArrowDown')
  // Keys typed while it is sent do the same once it is refused.
  await shut(true)
  await press(page, 'Enter', 'Tab', 'Space')
  await arrive()
  await page.getByRole('checkbox', { name: 'Delivers', checked: true }).waitFor()
  await shut(false)
  await page.getByLabel('Notes').focus()
  await scan(page, '5603101500000')
  await page.getByRole('alert').getByText('That was a barcode.').waitFor()
  await press(page, 'Fridays ', 'Tab', '0510', 'Enter')
  await page.getByRole('alert').getByText('Type the whole date').waitFor()
  await press(page, '05102026', 'Enter')
  await arrive()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(JSON.parse((await said()) ?? '')).toEqual({
    name: 'Volta',
    notes: 'Fridays',
    since: '2026-10-05',
    pays: 'credit',
    delivers: true,
  })
})

test('what is looked for is picked by name and Enter, scanned, or added', async () => {
  await showChanges()
  await arrive()
  const box = page.getByRole('combobox', { name: 'Find a product' })
  const says = (text: string) => page.getByLabel('Said').getByText(text).waitFor()
  await box.focus()
  await press(page, 'pa', 'r', 'ArrowDown', 'Enter')
  for (let letter = 0; letter < 3; letter++) await arrive()
  await says('picked Parsley')
  expect(await box.inputValue()).toBe('')
  // What has only just come under the pointer isn't what somebody went for.
  await press(page, 'p')
  await arrive()
  const first = page.getByRole('option').first()
  await first.click()
  expect(await box.inputValue()).toBe('p')
  await untilRead(page)
  await first.click()
  expect(await box.inputValue()).toBe('')
  // Somebody who types ahead thinks that "x" was found: nothing is added before the offer can have been read.
  await press(page, 'x', 'Enter')
  await arrive()
  await untilRead(page)
  expect(await page.getByLabel('Said').getByText('adds x').count()).toBe(0)
  await press(page, 'Enter')
  await says('adds x')
  await expectUsable(page)
  await press(page, 'Escape')
  await scan(page, '6031000000015')
  await says('scanned 6031000000015')
  expect(await box.inputValue()).toBe('')
  await page.keyboard.insertText('0244123456') // pasted, and not scanned once more
  await press(page, 'Enter')
  expect(await box.inputValue()).toBe('0244123456')
})

test('one press decides one row, and what is typed next is looked for', async () => {
  await showChanges()
  await arrive()
  await untilRead(page) // they have read it
  await page.getByRole('button', { name: 'Aspirin looks right' }).dblclick()
  await press(page, 'Zinc ', 'Enter', 'Enter')
  await arrive()
  expect(await page.getByText('Aspirin was looked over.').count()).toBe(0)
  await arrive()
  await shows('Aspirin was looked over.')
  const search = page.getByRole('searchbox', { name: 'Find a price' })
  expect(await search.inputValue()).toBe('Zinc ')
  expect(await page.getByRole('row').count()).toBe(4)

  // So it is where a button has the focus.
  await page.getByRole('button', { name: 'Bandage looks right' }).focus()
  await press(page, 'Vitamin C', 'Enter')
  expect(await search.inputValue()).toBe('Vitamin C')
  expect(await page.getByRole('row').count()).toBe(4)
  await expectUsable(page)
})

test('a notice comes with the rows that it speaks of, and goes with its own part of the screen', async () => {
  await showChanges()
  await arrive()
  await page.getByRole('button', { name: 'Keep this order' }).click()
  await arrive()
  expect(await page.getByText('The order is kept.').count()).toBe(0)
  await arrive()
  await shows('The order is kept.')
  await page.getByRole('button', { name: 'Leave another part' }).click()
  await shows('The order is kept.')
  await shut(true)
  await page.getByRole('button', { name: 'Keep this order' }).click()
  await arrive()
  await arrive()
  await page.getByRole('alert').getByText('That couldn’t be saved. Please try again.').waitFor()
})
