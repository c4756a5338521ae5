/** Prints pictures, one a sheet and dot for dot, through the printer's own driver. */
import { fork } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import koffi from 'koffi'
import type { PagePicture, Paper } from '../print-page.ts'

const gdi32 = koffi.load('gdi32.dll')
const gdiplus = koffi.load('gdiplus.dll')

koffi.struct('DOCINFOW', {
  cbSize: 'int',
  lpszDocName: 'str16',
  lpszOutput: 'str16',
  lpszDatatype: 'str16',
  fwType: 'uint32',
})
koffi.struct('GdiplusStartupInput', { version: 'uint32', callback: 'void *', noThread: 'int', noCodecs: 'int' })
const createDC = gdi32.func('void * __stdcall CreateDCW(str16 driver, str16 device, void *port, void *mode)')
const deleteDC = gdi32.func('bool __stdcall DeleteDC(void *dc)')
const getDeviceCaps = gdi32.func('int __stdcall GetDeviceCaps(void *dc, int index)')
const startDoc = gdi32.func('int __stdcall StartDocW(void *dc, DOCINFOW *info)')
const startPage = gdi32.func('int __stdcall StartPage(void *dc)')
const endPage = gdi32.func('int __stdcall EndPage(void *dc)')
const endDoc = gdi32.func('int __stdcall EndDoc(void *dc)')
const abortDoc = gdi32.func('int __stdcall AbortDoc(void *dc)')
const startGdiplus = gdiplus.func(
  'int __stdcall GdiplusStartup(_Out_ uintptr *token, GdiplusStartupInput *input, void *output)',
)
const loadImage = gdiplus.func('int __stdcall GdipLoadImageFromFile(str16 file, _Out_ void **image)')
const disposeImage = gdiplus.func('int __stdcall GdipDisposeImage(void *image)')
const createFromHDC = gdiplus.func('int __stdcall GdipCreateFromHDC(void *dc, _Out_ void **graphics)')
const deleteGraphics = gdiplus.func('int __stdcall GdipDeleteGraphics(void *graphics)')
const setPageUnit = gdiplus.func('int __stdcall GdipSetPageUnit(void *graphics, int unit)')
const drawImage = gdiplus.func(
  'int __stdcall GdipDrawImageRectI(void *graphics, void *image, int x, int y, int width, int height)',
)

const withPrinter = <Result>(printer: string, use: (dc: unknown) => Result): Result => {
  const dc = createDC('WINSPOOL', printer, null, null)
  if (!dc) throw new Error(`Windows has no printer named "${printer}".`)
  try {
    return use(dc)
  } finally {
    deleteDC(dc)
  }
}

export const paperOf = (printer: string): Paper =>
  withPrinter(printer, dc => ({
    width: getDeviceCaps(dc, 8), // HORZRES
    height: getDeviceCaps(dc, 10), // VERTRES
    dotsPerInch: getDeviceCaps(dc, 88), // LOGPIXELSX
  }))

interface PicturePrint {
  printer: string
  title: string
  pictures: PagePicture[]
}

const check = (failed: number, what: string) => {
  if (failed) throw new Error(`Windows couldn't ${what} (${failed}).`)
}

const draw = ({ printer, title, pictures }: PicturePrint): void => {
  check(startGdiplus([0], { version: 1 }, null), 'start drawing')
  withPrinter(printer, dc => {
    if (startDoc(dc, { cbSize: koffi.sizeof('DOCINFOW'), lpszDocName: title }) <= 0)
      throw new Error(`"${printer}" wouldn't start a document.`)
    try {
      for (const picture of pictures) {
        const image = [null]
        const graphics = [null]
        if (startPage(dc) <= 0) throw new Error(`"${printer}" wouldn't start a page.`)
        check(loadImage(picture.file, image), 'read the page')
        check(createFromHDC(dc, graphics), 'draw on the printer')
        setPageUnit(graphics[0], 2) // UnitPixel
        check(drawImage(graphics[0], image[0], 0, 0, picture.width, picture.height), 'draw the page')
        deleteGraphics(graphics[0])
        disposeImage(image[0])
        if (endPage(dc) <= 0) throw new Error(`"${printer}" wouldn't take the page.`)
      }
      if (endDoc(dc) <= 0) throw new Error(`"${printer}" wouldn't take the document.`)
    } catch (error) {
      abortDoc(dc)
      throw error
    }
  })
}

/** The drawing holds its process up for as long as the driver takes: it gets a process of its own. */
export const printPictures = (print: PicturePrint): Promise<void> =>
  new Promise((resolve, reject) => {
    const child = fork(fileURLToPath(import.meta.url), ['draw'])
    child.once('message', (reason: string | null) => (reason === null ? resolve() : reject(new Error(reason))))
    child.once('error', reject)
    child.once('exit', code => reject(new Error(`The printing stopped by itself (${code}).`)))
    child.send(print)
  })

if (process.argv[1] === fileURLToPath(import.meta.url) && process.argv[2] === 'draw')
  process.once('message', (print: PicturePrint) => {
    let reason: string | null = null
    try {
      draw(print)
    } catch (error) {
      reason = error instanceof Error ? error.message : String(error)
    }
    process.send?.(reason, () => process.exit())
  })
