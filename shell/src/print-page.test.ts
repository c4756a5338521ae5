/*
 * Checks how a long page is divided for the paper: first the arithmetic alone, on invented boxes,
 * then the whole way through a hidden browser to picture files.
 */
import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { cutPages } from './cut-pages.ts'
import { toPictures, withPage } from './print-page.ts'

test('a long page is cut between its lines; what is higher than the paper is cut through', () => {
  const lines = [0, 40, 80, 120].map(top => ({ top, bottom: top + 30 }))
  // The paper's end at 100 falls within the third line, 80 to 110, so the cut moves up to 80; the
  // remaining 70 fit on one sheet.
  expect(cutPages(lines, 150, 100)).toEqual([
    { top: 0, bottom: 80 },
    { top: 80, bottom: 150 },
  ])
  expect(cutPages([{ top: 10, bottom: 250 }], 250, 100)).toEqual([
    { top: 0, bottom: 10 },
    { top: 10, bottom: 110 },
    { top: 110, bottom: 210 },
    { top: 210, bottom: 250 },
  ])
  expect(cutPages([], 100, 100)).toEqual([{ top: 0, bottom: 100 }])
})

test('a page is drawn for its printer, dot for dot, and its scripts do not run', async () => {
  const html = `<style>body { margin: 0 } p { height: 100px; margin: 0 }</style>
    <p>One<p>Two<p>Three<script>document.body.replaceChildren()</script>`
  // 192 dots per inch are two per CSS pixel, so the page is laid out 288 pixels wide.
  const paper = { width: 576, height: 500, dotsPerInch: 192 }
  const sizes = await withPage(html, async (page, folder) => {
    const pictures = await toPictures(page, folder, paper)
    return Promise.all(
      pictures.map(async ({ file, height }) => {
        const picture = await readFile(file)
        // A PNG holds its width at byte 16 and its height at byte 20, both big-endian.
        return { width: picture.readUInt32BE(16), height: picture.readUInt32BE(20), said: height }
      }),
    )
  })
  // 500 dots are 250 pixels: the third line's text, at 200, still fits; the paper ends through its empty rest.
  expect(sizes).toEqual([
    { width: 576, height: 500, said: 500 },
    { width: 576, height: 100, said: 100 },
  ])
})
