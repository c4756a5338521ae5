/** Draws the pictures at the foot of every receipt anew, from the logo: `node scripts/draw-footers.ts`. */
import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { findBrowser } from '@corvessa/shell'
import { chromium } from 'playwright-core'

const root = path.join(import.meta.dirname, '..')
const logo = readFileSync(path.join(root, 'app/src/page/kit/look/logo-white.svg'), 'utf8').replaceAll('#fff', '#000')
const footers = { FOOTER_80MM: { width: 576, height: 64 }, FOOTER_58MM: { width: 384, height: 46 } }

const browser = await chromium.launch({ executablePath: findBrowser() ?? '' })
const page = await browser.newPage()
const drawn: string[] = []
for (const [name, { width, height }] of Object.entries(footers)) {
  const picture = await page.evaluate(
    async ({ logo, width, height }) => {
      const canvas = new OffscreenCanvas(width, height)
      const paper = canvas.getContext('2d')
      if (!paper) throw new Error('No canvas')
      const image = new Image()
      image.src = `data:image/svg+xml,${encodeURIComponent(logo)}`
      await image.decode()
      // The logo stands under some white, between two lines that run to the paper's edges.
      const high = Math.round(height * 0.62)
      const wide = Math.round((high * 112) / 24)
      const [left, top] = [Math.round((width - wide) / 2), height - high - 4]
      paper.drawImage(image, left, top, wide, high)
      const gap = 16
      for (const from of [0, left + wide + gap]) paper.fillRect(from, top + high / 2 - 1, left - gap, 2)
      const { data } = paper.getImageData(0, 0, width, height)
      const rows = new Uint8Array((width / 8) * height)
      for (let dot = 0; dot < width * height; dot++) {
        if ((data[dot * 4 + 3] ?? 0) > 127) rows[dot >> 3] = (rows[dot >> 3] ?? 0) | (128 >> (dot % 8))
      }
      return btoa(String.fromCharCode(...rows))
    },
    { logo, width, height },
  )
  drawn.push(`export const ${name} =\n  '${picture}'\n`)
}
await browser.close()
writeFileSync(
  path.join(root, 'receipt/src/footers.ts'),
  `/** The logo as dots, drawn by scripts/draw-footers.ts. */\n${drawn.join('\n')}`,
)
