/** Draws what a receipt printer makes of a document: letters of 12 by 24 dots, on paper with its margins. */
import { bitmapDataUrl, PAPER_LAYOUT, type Paper, type PrintedItem, readEscPos, receiptHtml } from '@corvessa/receipt'
import { findBrowser } from '@corvessa/shell'
import { chromium } from 'playwright-core'

const LETTER = { width: 12, height: 24 }
const LINE = 30
const MARGIN = 32

export const openPaperPictures = async () => {
  const browser = await chromium.launch({ executablePath: findBrowser() ?? '' })
  const page = await browser.newPage({ deviceScaleFactor: 2 })
  const picture = async (html: string, width: number, file: string) => {
    await page.setViewportSize({ width: Math.ceil(width), height: 100 })
    await page.setContent(html)
    await page.screenshot({ path: file, fullPage: true })
  }
  return {
    /** Draws a document as a printer prints it with its own letters. */
    draw: (bytes: Uint8Array, paper: Paper, file: string) => {
      const { dots } = PAPER_LAYOUT[paper]
      return picture(paperHtml(readEscPos(bytes), dots), dots + 2 * MARGIN, file)
    },
    /** Draws a document as it is printed through a printer's driver. */
    drawPage: (bytes: Uint8Array, paper: Paper, file: string) =>
      picture(receiptHtml(readEscPos(bytes), paper), (PAPER_LAYOUT[paper].dots / 8) * (96 / 25.4), file),
    close: () => browser.close(),
  }
}

const paperHtml = (items: PrintedItem[], dots: number): string => {
  let y = MARGIN
  const drawn: string[] = []
  for (const item of items) {
    if (item.kind === 'feed') y += item.lines * LINE
    if (item.kind === 'cut') {
      y += 3 * LINE
      drawn.push(`<path d="M0 ${y}h${dots + 2 * MARGIN}" stroke="#999" stroke-dasharray="6"/>`)
    }
    if (item.kind === 'image') {
      const { width, height } = item.bitmap
      drawn.push(
        `<image x="${MARGIN}" y="${y}" width="${width}" height="${height}" href="${bitmapDataUrl(item.bitmap)}"/>`,
      )
      y += height
    }
    if (item.kind !== 'text') continue
    const letter = LETTER.width * item.width
    const free = dots - item.text.length * letter
    const left = MARGIN + { left: 0, center: free / 2, right: free }[item.align]
    for (const [place, character] of [...item.text].entries()) {
      const at = `translate(${left + place * letter} ${y + 19 * item.height}) scale(${item.width} ${item.height})`
      drawn.push(`<text transform="${at}" ${item.bold ? 'font-weight="700"' : ''}>&#${character.charCodeAt(0)};</text>`)
    }
    y += Math.max(LINE, LETTER.height * item.height + 2)
  }
  return `<body style="margin:0"><svg xmlns="http://www.w3.org/2000/svg" width="${dots + 2 * MARGIN}" height="${y + MARGIN}"
    style="display:block;background:#fff" font-family="Liberation Mono, monospace" font-size="20">${drawn.join('\n')}</svg>`
}
