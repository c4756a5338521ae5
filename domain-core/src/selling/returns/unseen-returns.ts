/**
 * A customer brings back goods from a sale that this PC has not heard of, because it was made on a PC that is off, or cut
 * off. The lines are copied from the customer's receipt and refunded in cash, and the return waits for its sale. See
 * receipt-matching.ts for how the two meet.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { recordReturnFacts } from '../../analytics/sale-facts.ts'
import { packLevelNamed } from '../../catalogue/pack-levels/pack-levels.ts'
import type { FindStockItem } from '../../catalogue/stock-items.ts'
import { prepared } from '../../database/prepared.ts'
import { table, text } from '../../database/table.ts'
import type { Transaction } from '../../database/tables.ts'
import type { DeviceIdentity } from '../../log/append.ts'
import { formId } from '../../log/sent-again.ts'
import type { WriteEntriesWithIds } from '../../log/write-entries.ts'
import type { Actor, RequireActor } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, listOf } from '../../projections/payload-fields.ts'
import { recordMovement } from '../../stock/stock-movements.ts'
import { isPrice, isSum } from '../../vocabulary/ceilings.ts'
import { isRecord, isWholeNumber } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { HeldApprovals, UnseenReturnLine } from '../approvals/approval.ts'
import type { CheckAction } from '../approvals/protected-actions.ts'
import { saidOfLines } from '../sales/said-lines.ts'
import { withReceiptDash } from '../sales/sale-search.ts'
import { fiscalLines, runFiscalHook } from '../tax/fiscal.ts'
import { tillSessionForSale } from '../tills/tills.ts'
import { noLines, restockOf } from './return-checks.ts'
import {
  copiesOfReturn,
  insertReturn,
  readReturnMade,
  returnActivity,
  returnException,
  returnedFields,
  returnFields,
  returnRow,
} from './return-entries.ts'
import { nextReturnNumber } from './return-numbers.ts'
import type { ReturnLine, ReturnMade } from './returns.ts'

/**
 * The stock items of every unseen return. To which batches they went back follows from the batches that there were at that
 * time.
 */
export const returnItems = table('return_items', { stock_item_id: text, position: text, entry_id: text }, [
  'stock_item_id',
  'position',
  'entry_id',
])

const RECEIPT_NUMBER_MAX = 40
const LINES_MAX = 50
const QUANTITY_MAX = 10_000

export type UnseenLine = Omit<ReturnLine, 'line' | 'batchId' | 'tax'>

export interface UnseenSaleReturned extends ReturnMade {
  lines: UnseenLine[]
}

export interface UnseenReturnsDeps {
  device: DeviceIdentity
  clock: { correctedNow(): number }
  ids: { next(): string }
  countryPack: CountryPack
  writeEntriesWithIds: WriteEntriesWithIds
  requireActor: RequireActor
  approvals: HeldApprovals
  findStockItem: FindStockItem
}

export const openUnseenReturns = (deps: UnseenReturnsDeps) => {
  const { device, clock, ids, countryPack, writeEntriesWithIds, requireActor, approvals, findStockItem } = deps
  const { pharmacyId, id: deviceId } = device
  const { currency, version: countryPackVersion } = countryPack

  const checkLine = async (trx: Transaction, asked: unknown): Promise<UnseenLine> => {
    const { stockItemId: id, packLevel: pack, quantity, unitPrice, restock } = isRecord(asked) ? asked : {}
    const { stockItemId, packLevels } = await findStockItem(trx, id)
    const level = typeof pack === 'string' ? packLevelNamed(packLevels, pack) : undefined
    if (!level) return refuse('unknownPackLevel', `The Product has no Pack Level "${pack}".`)
    if (!isWholeNumber(quantity, 1) || quantity > QUANTITY_MAX) {
      return refuse('invalidQuantity', 'Quantities are whole numbers above zero.')
    }
    if (!isPrice(unitPrice)) {
      return refuse('invalidPrice', "A price is a whole number of the currency's minor units, zero or more.")
    }
    const baseUnitQuantity = quantity * level.baseUnits
    const lineTotal = quantity * unitPrice
    if (!isSum(baseUnitQuantity) || !isSum(lineTotal)) return refuseTooMuch()
    return {
      stockItemId,
      packLevel: level.name,
      quantity,
      baseUnitsPerPack: level.baseUnits,
      baseUnitQuantity,
      unitPrice,
      lineTotal,
      restock: restockOf(restock),
    }
  }

  const checkUnseenReturn = async (
    trx: Transaction,
    actor: Actor,
    asked: { receiptNumber?: unknown; lines?: unknown },
  ) => {
    const receiptNumber = receiptNumberOf(asked.receiptNumber)
    if (receiptNumber === '' || receiptNumber.length > RECEIPT_NUMBER_MAX) {
      refuse('invalidReturn', "Give the Receipt Number printed on the customer's receipt.")
    }
    if (await saleNumbered.first(trx, { pharmacyId, receiptNumber })) {
      refuse('saleKnown', `Sale ${receiptNumber} is on this PC: return it from its receipt.`)
    }
    const askedLines = asked.lines
    if (!Array.isArray(askedLines) || askedLines.length === 0 || askedLines.length > LINES_MAX) return noLines()
    const lines: UnseenLine[] = []
    for (const line of askedLines) lines.push(await checkLine(trx, line))
    const total = lines.reduce((sum, { lineTotal }) => sum + lineTotal, 0)
    if (!isSum(total)) refuseTooMuch()
    const { tillSessionId } = await tillSessionForSale(trx, { pharmacyId, deviceId }, actor)
    const request = {
      kind: 'unseenReturn' as const,
      receiptNumber,
      lines: lines.map(({ stockItemId, packLevel, quantity, unitPrice, restock }) => ({
        stockItemId,
        packLevel,
        quantity,
        unitPrice,
        restock,
      })),
    }
    return { request, lines, total, tillSessionId }
  }

  return {
    checkUnseenReturn: (async (trx, asked, { requester }) =>
      (await checkUnseenReturn(trx, requester, asked)).request) satisfies CheckAction<'unseenReturn'>,

    commands: {
      /** All of it is refunded in cash, since nobody can tell yet what was paid by MoMo or on credit. */
      returnUnseenSale: async (asked: {
        /** Made by the form: sent again under the same id, it is returned once. */
        returnId?: string
        receiptNumber: string
        lines: UnseenReturnLine[]
        approvalId: string
      }) => {
        const returnId = formId(asked.returnId, ids)
        const { answer, document } = await approvals.spending(takeApproval =>
          writeEntriesWithIds(async (trx, add) => {
            const actor = await requireActor(trx, 'sell')
            const before = await readReturnMade<UnseenSaleReturned>(trx, returnId, saidOf(asked), saidOf)
            if (before) return { answer: answerOf(before), document: null }
            const { request, lines, total, tillSessionId } = await checkUnseenReturn(trx, actor, asked)
            const { receiptNumber } = request
            const approval = takeApproval(asked.approvalId, request)
            const { returnSequence, returnNumber } = await nextReturnNumber(trx, device)
            const made: UnseenSaleReturned = {
              returnId,
              receiptNumber,
              tillSessionId,
              returnSequence,
              returnNumber,
              currency: currency.code,
              countryPackVersion,
              lines,
              total,
              approval,
            }
            const entryId = await add('unseenSaleReturned', made)
            const document = {
              kind: 'return' as const,
              taxed: false,
              buyer: null,
              id: returnId,
              entryId,
              number: returnNumber,
              saleReceiptNumber: receiptNumber,
              at: clock.correctedNow(),
              currency: currency.code,
              total,
              lines: fiscalLines(lines.map(line => ({ ...line, tax: null }))),
            }
            return { answer: answerOf(made), document }
          }),
        )
        if (document) runFiscalHook(countryPack, document)
        return answer
      },
    },
  }
}

const answerOf = ({ returnId, returnNumber, receiptNumber, total }: UnseenSaleReturned) => ({
  returnId,
  returnNumber,
  receiptNumber,
  total,
  cash: total,
})

/** The receipt number as it is printed, however it was typed. */
const receiptNumberOf = (typed: unknown): string =>
  typeof typed === 'string' ? withReceiptDash(typed.trim().toUpperCase()) : ''

/** What the form says of a return, for telling whether it is sent again unchanged. */
const saidOf = ({ receiptNumber, lines }: { receiptNumber: unknown; lines: unknown }) => ({
  receiptNumber: receiptNumberOf(receiptNumber),
  lines: saidOfLines(lines, ['stockItemId', 'packLevel', 'quantity', 'unitPrice', 'restock']),
})

const refuseTooMuch = (): never =>
  refuse('invalidQuantity', 'That is more than a Return can hold: look at the quantities again.')

const saleNumbered = prepared((db, p: { pharmacyId: string; receiptNumber: string }) =>
  db
    .selectFrom('receipt_points')
    .select('entry_id')
    .where('pharmacy_id', '=', p.pharmacyId)
    .where('receipt_number', '=', p.receiptNumber)
    .where('kind', '=', 'sale'),
)

const noteItem = prepared((db, row: { stock_item_id: string; position: string; entry_id: string }) =>
  db.insertInto('return_items').values(row),
)

/** Takes the place of the sale's id until the sale is found. */
export const unseenSaleId = (receiptNumber: string): string => `unseen:${receiptNumber}`

export const WAITING_DETAIL = 'waitingToMatch'

export const unseenReturnEntries = {
  unseenSaleReturned: entryType<UnseenSaleReturned>({
    version: 1,
    carries: fields<Omit<UnseenSaleReturned, 'currency' | 'countryPackVersion'>>({
      ...returnFields,
      lines: listOf(fields<UnseenLine>(returnedFields)),
    }),
    needs: 'sell',
    exception: ({ payload }) => ({ ...returnException(payload), detail: WAITING_DETAIL }),
    activity: returnActivity,
    apply: async (trx, entry, position) => {
      const { id: entryId, payload } = entry
      const lines = payload.lines.map(line => ({ ...line, line: -1, batchId: null, tax: null }))
      await insertReturn(
        trx,
        returnRow(entry, position, lines, {
          sale_id: unseenSaleId(payload.receiptNumber),
          cash_refund: payload.total,
          credit_refund: 0,
          repaid_in_cash: 0,
          credit_account_id: null,
          waiting: 1,
        }),
      )
      let part = 0
      for (const { stockItemId, restock, baseUnitQuantity: baseUnits } of lines) {
        // The batch is found when the stock item's batches are worked out.
        const movement = { stockItemId, batchId: null, baseUnits }
        if (restock) await recordMovement(trx, { entryId, part: part++, position }, movement)
      }
      const stockItemIds = await recordReturnFacts(trx, entry, position)
      for (const stockItemId of stockItemIds) {
        await noteItem(trx, { stock_item_id: stockItemId, position, entry_id: entryId })
      }
      return { stockItemIds }
    },
    copies: copiesOfReturn,
  }),
}
