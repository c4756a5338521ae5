import { useState } from 'react'
import { DateRangeChip } from '../../src/page/kit/lists/chips.tsx'
import { useGrowingList } from '../../src/page/kit/lists/growing-list.ts'
import { List } from '../../src/page/kit/lists/list.tsx'
import { useListFilter } from '../../src/page/kit/lists/list-filter.ts'
import { usePagedList } from '../../src/page/kit/lists/paged-list.ts'
import { ListToolbar } from '../../src/page/kit/lists/toolbar.tsx'
import { useNotice } from '../../src/page/kit/reads/notices.ts'
import { later } from './later.ts'

const STOCK = Array.from({ length: 65 }, (_, place) => `${place < 33 ? 'Syrup' : 'Tablet'} ${place + 1}`)

/** 65 products in pages of 30; "no" finds nothing, and "off" can't be read. */
const readStock = async ({ text, limit, after }: { text: string; limit: number; after: string | null }) => {
  await later()
  if (text === 'off') throw new Error('The records are shut.')
  const found = STOCK.filter(name => name.toLowerCase().startsWith(text))
  const from = Number(after)
  const next = from + limit < found.length ? String(from + limit) : null
  return { rows: found.slice(from, from + limit), next, total: found.length }
}

export const StockList = ({ paged }: { paged: boolean }) => {
  const filter = useListFilter('stock', {})
  const useList = paged ? usePagedList : useGrowingList
  const list = useList(filter.asked, readStock, name => name, 30)
  const [picked, pick] = useState<string | null>(null)
  const { notice, say } = useNotice<string>(list.settled)
  return (
    <main className="side-ground">
      <h1>Stock</h1>
      <ListToolbar label="Stock" filter={filter} searchLabel="Find stock" searchPlaceholder="Name">
        <DateRangeChip value={filter.date} onChange={filter.setDate} />
        <button
          type="button"
          className="button"
          onClick={() => {
            say('Counted.', { afterRead: true })
            list.refresh()
          }}
        >
          Count
        </button>
      </ListToolbar>
      <List
        label="Stock"
        className="stock"
        list={list}
        filter={filter}
        empty={{ icon: 'grid', text: 'Nothing here yet.' }}
        picked={picked}
        onPick={pick}
      >
        {name => name}
      </List>
      <output aria-label="Notice">{notice}</output>
    </main>
  )
}
