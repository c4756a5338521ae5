/** Every document on both papers, as a receipt printer prints it and through a printer's driver; and an order's message. */
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { purchaseOrderTextWords, purchaseOrderWords, receiptWords } from '@corvessa/app/testing'
import { buildPurchaseOrder, buildReceipt, buildTestPrint, PAPERS, purchaseOrderText } from '@corvessa/receipt'
import { exampleOrder, exampleReturn, exampleSale, openPaperPictures } from '@corvessa/testing/paper'

export const takePaperPictures = async (folder: string): Promise<void> => {
  const words = receiptWords()
  const pictures = await openPaperPictures()
  for (const paper of PAPERS) {
    const documents = {
      sale: buildReceipt(exampleSale, { paper, words }),
      return: buildReceipt(exampleReturn, { paper, words, copy: true }),
      test: buildTestPrint(exampleSale.pharmacy, { paper, words }),
      order: buildPurchaseOrder(exampleOrder, { paper, words: purchaseOrderWords(), receiptWords: words }),
    }
    for (const [name, bytes] of Object.entries(documents)) {
      const file = `paper-${name}-${paper}`
      await pictures.draw(bytes, paper, path.join(folder, `${file}.png`))
      await pictures.drawPage(bytes, paper, path.join(folder, `${file}-driver.png`))
      console.log(`pictures/${file}.png, pictures/${file}-driver.png`)
    }
  }
  await pictures.close()
  const { order, pharmacy, date } = exampleOrder
  const message = purchaseOrderText(order, pharmacy, date, purchaseOrderTextWords())
  await writeFile(path.join(folder, 'paper-order-message.txt'), message)
  console.log('pictures/paper-order-message.txt')
}
