/** Prints an HTML page without a question, by a second browser that is never seen. */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { startBrowser } from './browser.ts'
import type { Send } from './cdp.ts'
import { type Box, cutPages } from './cut-pages.ts'
import { printPdf } from './linux/printing.ts'

const windows = process.platform === 'win32' ? await import('./windows/print-pictures.ts') : null
const printWithinMs = 60_000

/** Resolves with the number of the job, which may still wait for the printer; null where the system tells none. */
export const printPage = async (print: { html: string; printer: string; title: string }): Promise<number | null> => {
  const { html, printer, title } = print
  if (!windows) {
    await printPdf({ printer, title, pdf: await withPage(html, toPdf) })
    return null
  }
  const drawing = windows.openDrawing(printer)
  const late = setTimeout(drawing.close, printWithinMs)
  try {
    const paper = await drawing.paper()
    return await withPage(html, async (page, folder) =>
      drawing.print({ title, pictures: await toPictures(page, folder, paper) }),
    )
  } finally {
    clearTimeout(late)
    drawing.close()
  }
}

/**
 * Opens the HTML in a hidden browser, with its scripts switched off, and lets `use` work with the page. The browser and the
 * folder are gone afterwards in every case.
 */
export const withPage = async <Result>(html: string, use: (page: Send, folder: string) => Promise<Result>) => {
  const folder = await mkdtemp(path.join(tmpdir(), 'print-'))
  const { process: browser, cdp, ended } = startBrowser(path.join(folder, 'profile'), ['--headless=new'])
  const late = setTimeout(() => browser.kill('SIGKILL'), printWithinMs)
  try {
    const { targetId } = await cdp.send('Target.createTarget', { url: 'about:blank' })
    const { sessionId } = await cdp.send('Target.attachToTarget', { targetId, flatten: true })
    const page = cdp.to(sessionId)
    await page('Emulation.setScriptExecutionDisabled', { value: true })
    await page('Emulation.setEmulatedMedia', { media: 'print' })
    const { frameTree } = await page('Page.getFrameTree')
    await page('Page.setDocumentContent', { frameId: frameTree.frame.id, html })
    await page('Runtime.evaluate', {
      expression:
        'Promise.all([document.fonts.ready, ...[...document.images].map(image => image.decode().catch(() => {}))])',
      awaitPromise: true,
    })
    return await use(page, folder)
  } finally {
    clearTimeout(late)
    await cdp.send('Browser.close').catch(() => {})
    await ended
    await rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  }
}

const toPdf = async (page: Send): Promise<Uint8Array> => {
  const margins = { marginTop: 0, marginBottom: 0, marginLeft: 0, marginRight: 0 }
  const { data } = await page('Page.printToPDF', { ...margins, printBackground: false, preferCSSPageSize: true })
  return Buffer.from(data, 'base64')
}

/** What a printer can print on, in dots. */
export interface Paper {
  width: number
  height: number
  dotsPerInch: number
}

export interface PagePicture {
  file: string
  width: number
  height: number
}

/** The page as pictures at the printer's own resolution, each at most as high as the paper. */
export const toPictures = async (page: Send, folder: string, paper: Paper): Promise<PagePicture[]> => {
  const scale = paper.dotsPerInch / 96
  const width = Math.floor(paper.width / scale)
  const height = Math.floor(paper.height / scale)
  await page('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: scale, mobile: false })
  const { result } = await page('Runtime.evaluate', { expression: `(${measure})()`, returnByValue: true })
  const { total, boxes }: { total: number; boxes: Box[] } = result.value
  const pictures: PagePicture[] = []
  for (const { top, bottom } of cutPages(boxes, total, height)) {
    const file = path.join(folder, `${pictures.length}.png`)
    const clip = { x: 0, y: top, width, height: bottom - top, scale: 1 }
    const { data } = await page('Page.captureScreenshot', { captureBeyondViewport: true, clip })
    await writeFile(file, Buffer.from(data, 'base64'))
    pictures.push({ file, width: Math.round(width * scale), height: Math.round((bottom - top) * scale) })
  }
  return pictures
}

/** Runs in the page: takes off the backgrounds and says where lines of text, pictures and table rows stand. */
const measure = (): { total: number; boxes: Box[] } => {
  const style = document.createElement('style')
  style.textContent = '*, ::before, ::after { background: none !important; box-shadow: none !important }'
  document.head.append(style)
  const boxes: Box[] = []
  const add = ({ top, bottom }: DOMRect) => void boxes.push({ top: top + scrollY, bottom: bottom + scrollY })
  for (const whole of document.querySelectorAll('img, svg, tr')) add(whole.getBoundingClientRect())
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  const range = document.createRange()
  while (texts.nextNode()) {
    range.selectNodeContents(texts.currentNode)
    for (const line of range.getClientRects()) add(line)
  }
  return { total: document.documentElement.scrollHeight, boxes }
}
