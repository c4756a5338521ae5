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

/**
 * Lends a device context to `use` and deletes it afterwards, also after a throw. `use` has to be
 * synchronous: the context is deleted as soon as it returns, so a promise would go on with a
 * deleted one.
 */
const withPrinter = <Result>(printer: string, use: (dc: unknown) => Result): Result => {
  const dc = createDC('WINSPOOL', printer, null, null)
  if (!dc) throw new Error(`Windows has no printer named "${printer}".`)
  try {
    return use(dc)
  } finally {
    deleteDC(dc)
  }
}

/**
 * The printable area in the printer's own dots, the unit in which `draw` places its pictures. The
 * resolution is the horizontal one.
 */
const paperOf = (printer: string): Paper =>
  withPrinter(printer, dc => ({
    width: getDeviceCaps(dc, 8), // HORZRES
    height: getDeviceCaps(dc, 10), // VERTRES
    dotsPerInch: getDeviceCaps(dc, 88), // LOGPIXELSX
  }))

interface PicturePrint {
  title: string
  pictures: PagePicture[]
}

/**
 * For GDI+ calls, which answer 0 for success. The GDI calls in `draw` are the other way round, a
 * positive number being success, and so are compared with 0 there instead.
 */
const check = (failed: number, what: string) => {
  if (failed) throw new Error(`Windows couldn't ${what} (${failed}).`)
}

/** Prints the pictures, and answers the number of the job. */
const draw = (printer: string, { title, pictures }: PicturePrint): number => {
  // GDI+ has to be started before any picture can be loaded or drawn.
  check(startGdiplus([0], { version: 1 }, null), 'start drawing')
  return withPrinter(printer, dc => {
    // A positive answer is the number of the print job, which `draw` passes on once the document
    // is complete.
    const job = startDoc(dc, { cbSize: koffi.sizeof('DOCINFOW'), lpszDocName: title })
    if (job <= 0) throw new Error(`"${printer}" wouldn't start a document.`)
    try {
      // One picture makes one page; a failure at any of them leaves the loop and ends in the
      // `catch` below.
      for (const picture of pictures) {
        const image = [null]
        const graphics = [null]
        if (startPage(dc) <= 0) throw new Error(`"${printer}" wouldn't start a page.`)
        check(loadImage(picture.file, image), 'read the page')
        check(createFromHDC(dc, graphics), 'draw on the printer')
        // On a printer GDI+ counts in hundredths of an inch unless told otherwise. A picture 600
        // dots wide would then come out 6 inches wide, whatever the resolution; in pixels, one dot
        // of the picture is one dot of the printer.
        setPageUnit(graphics[0], 2) // UnitPixel
        check(drawImage(graphics[0], image[0], 0, 0, picture.width, picture.height), 'draw the page')
        // The graphics go before the page ends, so that GDI+ has finished with the device context
        // by then.
        deleteGraphics(graphics[0])
        disposeImage(image[0])
        if (endPage(dc) <= 0) throw new Error(`"${printer}" wouldn't take the page.`)
      }
      if (endDoc(dc) <= 0) throw new Error(`"${printer}" wouldn't take the document.`)
      return job
    } catch (error) {
      // Gives up the whole document, not just the page that failed, and then lets the first error
      // through. It has to happen here, while `withPrinter` still holds the context.
      abortDoc(dc)
      throw error
    }
  })
}

type Answer<Value> = { value: Value } | { reason: string }

/**
 * Starts a process that draws on one printer, and is asked one thing at a time. Each question holds the process up for as long
 * as the spooler and the driver take, be it only for the size of the paper.
 */
export const openDrawing = (printer: string) => {
  // Runs this same module a second time. The arguments become `task` and `printer` at the end of
  // the file, where the new process starts to listen.
  const child = fork(fileURLToPath(import.meta.url), ['draw', printer])
  // Answers carry no number that ties them to a question. Were two asked at once, the first answer
  // would settle both, so a caller waits for one before it asks the next.
  const ask = <Value>(question: PicturePrint | 'paper'): Promise<Value> =>
    new Promise((resolve, reject) => {
      child.once('message', (answer: Answer<Value>) =>
        'value' in answer ? resolve(answer.value) : reject(new Error(answer.reason)),
      )
      child.once('error', reject)
      // Also settles a question that `close` cuts short. After an answer has come, a later exit
      // changes nothing, as the promise is already settled.
      child.once('exit', code => reject(new Error(`The printing stopped by itself (${code}).`)))
      child.send(question)
    })
  return {
    paper: () => ask<Paper>('paper'),
    /** Prints the pictures, and answers the number of the job. */
    print: (pictures: PicturePrint) => ask<number>(pictures),
    /** Ends the process, also in the middle of a question that is never answered. */
    close: () => void child.kill(),
  }
}

/**
 * In a forked process the second argument is this file's path and the third is "draw". When the
 * module is merely imported the condition fails, and no listener is added.
 */
const [, file, task, printer = ''] = process.argv
if (file === fileURLToPath(import.meta.url) && task === 'draw')
  process.on('message', (question: PicturePrint | 'paper') => {
    let answer: Answer<unknown>
    try {
      // Both calls are synchronous, so the next question waits in the channel until this one is
      // answered.
      answer = { value: question === 'paper' ? paperOf(printer) : draw(printer, question) }
    } catch (error) {
      // Only the text of an error is sent to the parent process, where `ask` makes a new Error of
      // it.
      answer = { reason: error instanceof Error ? error.message : String(error) }
    }
    process.send?.(answer)
  })
