/**
 * Customers ask for what the pharmacy does not stock; each asking is noted, so that it can be ordered.
 */
import { sql } from 'kysely'
import { asOfOneMoment } from '../database/one-moment.ts'
import { prepared } from '../database/prepared.ts'
import { bigint, index, integer, orNull, type Row, table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import type { RequireActor, WriteAs } from '../people/actor.ts'
import { entryType } from '../projections/entry-type.ts'
import { isPlainId, isWholeNumber, type Unchecked, unchecked } from '../vocabulary/checks.ts'
import { ASKED_SORTS, dayRange, type ListPage, optionalText, pageSize, readChoice } from '../vocabulary/lists.ts'
import { countRows, likePattern, offsetPage, readOffset } from '../vocabulary/paging.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { ASKED_COUNT_MAX, askedKeyOf, askedWordOf } from './asked-word.ts'
import { findProduct, type ProductMatch, readMatches } from './products.ts'

export const askedNotStocked = table(
  'asked_not_stocked',
  {
    entry_id: text,
    pharmacy_id: text,
    position: text,
    at: bigint,
    /** As it was typed, tidied. */
    word: text,
    /** The word without accents, capitals and punctuation, by which its spellings are counted together. */
    word_key: text,
    count: integer,
    product_id: orNull(text),
    by: text,
  },
  ['entry_id'],
  {
    indexes: [
      index('asked_not_stocked_word', ['pharmacy_id', 'word_key', 'position']),
      index('asked_not_stocked_at', ['pharmacy_id', 'at']),
    ],
  },
)

export interface AskedNotStocked {
  word: string
  /** How many customers asked. */
  count: number
  /** The product they meant, where the search found it. */
  productId: string | null
  by: string
}

/** All that was asked for under one key. */
export interface AskedView {
  /** As it was written last. */
  word: string
  asked: number
  notes: number
  firstAskedAt: number
  lastAskedAt: number
  productId: string | null
  product: ProductMatch | null
}

export interface AskedNotStockedDeps {
  db: Db
  scope: Scope
  timeZone: string
  writeAs: WriteAs
  requireActor: RequireActor
}

const isAskedCount = (value: unknown): value is number => isWholeNumber(value, 1) && value <= ASKED_COUNT_MAX

export const openAskedNotStocked = ({ db, scope, timeZone, writeAs, requireActor }: AskedNotStockedDeps) => {
  const { pharmacyId } = scope

  return {
    commands: {
      recordAskedNotStocked: async (asked: { word: string; count?: number | null; productId?: string | null }) => {
        const word = askedWordOf(asked.word)
        const count = asked.count ?? 1
        if (word === null || !isAskedCount(count)) {
          return refuse('invalidAskedWord', 'A word asked for is 1 to 60 characters on one line, and a count 1 to 99.')
        }
        const productId = asked.productId ?? null
        if (productId !== null && !(isPlainId(productId) && (await findProduct(db, scope, productId)))) {
          refuse('unknownProduct', 'No such Product.')
        }
        await writeAs('sell', async (_trx, add, { staff }) => {
          await add('askedNotStocked', { word, count, productId, by: staff.staffMemberId })
        })
        return {}
      },
    },

    queries: {
      askedNotStocked: async (question: {
        sort?: (typeof ASKED_SORTS)[number] | null
        text?: string | null
        from?: string | null
        to?: string | null
        limit?: number
        after?: string | null
      }): Promise<ListPage<AskedView>> => {
        await requireActor(db, 'viewStockAnalytics')
        const sort = readChoice(ASKED_SORTS, question.sort, 'asked', 'order')
        const offset = readOffset(question.after)
        const limit = pageSize(question.limit)
        const key = askedKeyOf(optionalText(question.text, 'Text') ?? '')
        const { from, before } = dayRange(question, timeZone)
        const days = { from: from ?? Number.MIN_SAFE_INTEGER, before: before ?? Number.MAX_SAFE_INTEGER }

        return asOfOneMoment(db, async db => {
          const all = notesWithin(db, { pharmacy: pharmacyId, ...days })
          const words = (key === '' ? all : all.where('word_key', 'like', likePattern('%', key))).groupBy('word_key')
          const inOrder = {
            asked: words.orderBy(sql`sum(count)`, 'desc'),
            recent: words.orderBy(sql`max(at)`, 'desc'),
            word: words,
          }[sort]
          const found = await inOrder
            .select(({ fn }) => ['word_key', fn.sum('count').as('asked'), fn.countAll().as('notes')])
            .select(({ fn }) => [fn.min('at').as('first'), fn.max('at').as('last')])
            .orderBy('word_key')
            .limit(limit + 1)
            .offset(offset)
            .execute()
          const total = await countRows(db.selectFrom(words.select('word_key').as('words')))
          const { rows, ...page } = offsetPage(found, offset, limit, total)

          const views: AskedView[] = []
          for (const { word_key: key, asked, notes, first, last } of rows) {
            const asking = { pharmacy: pharmacyId, key, ...days }
            const latest = await latestNote.first(db, asking)
            const meant = await latestMeant.first(db, asking)
            views.push({
              word: latest?.word ?? key,
              asked: Number(asked),
              notes: Number(notes),
              firstAskedAt: first,
              lastAskedAt: last,
              productId: meant?.product_id ?? null,
              product: null,
            })
          }
          const products = await readMatches(
            db,
            scope,
            views.flatMap(({ productId }) => productId ?? []),
          )
          const withProducts = views.map(view => ({ ...view, product: products.get(view.productId ?? '') ?? null }))
          return { ...page, rows: withProducts }
        })
      },
    },
  }
}

interface Days {
  pharmacy: string
  from: number
  before: number
}

const notesWithin = (db: Db, { pharmacy, from, before }: Days) =>
  db
    .selectFrom('asked_not_stocked')
    .where('pharmacy_id', '=', pharmacy)
    .where('at', '>=', from)
    .where('at', '<', before)

const latestOf = (db: Db, asking: Days & { key: string }) =>
  notesWithin(db, asking).where('word_key', '=', asking.key).orderBy('position', 'desc').limit(sql.lit(1))

const latestNote = prepared((db, asking: Days & { key: string }) => latestOf(db, asking).select('word'))

const latestMeant = prepared((db, asking: Days & { key: string }) =>
  latestOf(db, asking).select('product_id').where('product_id', 'is not', null),
)

const addNote = prepared((db, row: Row<typeof askedNotStocked>) =>
  db
    .insertInto('asked_not_stocked')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

const isAskedNotStocked = ({ word, count, productId, by }: Unchecked<AskedNotStocked>): boolean =>
  typeof word === 'string' &&
  askedWordOf(word) === word &&
  isAskedCount(count) &&
  (productId === undefined || productId === null || isPlainId(productId)) &&
  typeof by === 'string'

export const askedNotStockedEntries = {
  askedNotStocked: entryType<AskedNotStocked>({
    version: 1,
    needs: 'sell',
    activity: ({ by, word, productId }) => ({
      activityType: 'sale',
      staffMemberId: by,
      subject: word,
      goodsId: productId,
    }),
    apply: async (trx, { id, pharmacyId, correctedTime, payload }, position) => {
      if (!isAskedNotStocked(unchecked(payload))) {
        throw new Error("Not a request for something the Pharmacy doesn't carry.")
      }
      const { word, count, productId, by } = payload
      await addNote(trx, {
        entry_id: id,
        pharmacy_id: pharmacyId,
        position,
        at: correctedTime,
        word,
        word_key: askedKeyOf(word),
        count,
        product_id: productId ?? null,
        by,
      })
    },
  }),
}
