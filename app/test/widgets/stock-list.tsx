import { useState } from 'react'
import { ExportButton, ExportNotice, useExport } from '../../src/page/kit/lists/export.tsx'
import { FilterDays, FilterSelect, FilterSort } from '../../src/page/kit/lists/filters.tsx'
import { useGrowingList } from '../../src/page/kit/lists/growing-list.ts'
import { List } from '../../src/page/kit/lists/list.tsx'
import { useListFilter } from '../../src/page/kit/lists/list-filter.ts'
import { usePagedList } from '../../src/page/kit/lists/paged-list.ts'
import { usePicked } from '../../src/page/kit/lists/picked.ts'
import { Quantity, Table } from '../../src/page/kit/lists/table.tsx'
import { ListToolbar } from '../../src/page/kit/lists/toolbar.tsx'
import { ScreenMemory } from '../../src/page/kit/reads/screen-memory.ts'
import { useDeeds } from '../../src/page/kit/reads/use-deeds.ts'
import { useRead } from '../../src/page/kit/reads/use-read.ts'
import { later } from './later.ts'

const STOCK = Array.from({ length: 65 }, (_, place) => `${place < 33 ? 'Syrup' : 'Tablet'} ${place + 1}`)

interface StockAsked {
  text: string
  groupId?: string
  limit: number
  after: string | null
}

/** 65 products in pages of 30; "no" finds nothing, and "off" can't be read. */
const readStock = async ({ text, groupId, limit, after }: StockAsked) => {
  await later()
  if (text === 'off') throw new Error('The records are shut.')
  const found = STOCK.filter(name => name.toLowerCase().startsWith(text) && (!groupId || name.startsWith('Syrup')))
  const from = Number(after)
  const next = from + limit < found.length ? String(from + limit) : null
  return { rows: found.slice(from, from + limit), next, total: found.length }
}

const readGroups = async () => {
  await later()
  return [{ value: 'cough', label: 'Cough and cold' }]
}

interface StockListProps {
  as: 'list' | 'pages' | 'table'
}

/** The list on a screen that can be left and opened again. */
export const StockScreen = ({ as }: StockListProps) => {
  const [memory] = useState(() => new Map<string, unknown>())
  const [opened, openAgain] = useState(1)
  return (
    <ScreenMemory value={memory}>
      <StockList key={opened} as={as} />
      <button type="button" className="button" onClick={() => openAgain(opened + 1)}>
        Open again
      </button>
    </ScreenMemory>
  )
}

const StockList = ({ as }: StockListProps) => {
  const groups = useRead(as === 'table' ? readGroups : async () => []).value
  const filter = useListFilter('stock', {
    narrows: { groupId: { anyOf: groups } },
    keeps: { order: ['newest', 'oldest'] },
    days: 'any',
  })
  const useList = as === 'list' ? useGrowingList : usePagedList
  const list = useList(filter.asked, readStock, name => name, 30)
  const { picked, pick } = usePicked(list, { noneAtFirst: true })
  const deeds = useDeeds(list)
  const file = useExport()
  const rows = {
    label: 'Stock',
    list,
    filter,
    empty: { icon: 'grid', text: 'Nothing here yet.' },
    picked,
    onPick: pick,
  } as const
  return (
    <main className="side-ground one-side" style={{ minHeight: 0 }}>
      <h1>Stock</h1>
      <ListToolbar
        label="Stock"
        filter={filter}
        searchLabel="Find stock"
        searchPlaceholder="Name"
        order={<FilterSort filter={filter} of="order" words="dispensing.order" />}
      >
        <FilterDays filter={filter} />
        {as === 'table' && (
          <FilterSelect filter={filter} of="groupId" label="creditScreen.filter" any="creditScreen.filter.all" />
        )}
        <button type="button" className="button" onClick={() => deeds.done('Counted.')}>
          Count
        </button>
        <ExportButton
          file={file}
          write={async () => {
            await later()
            if (filter.text === 'full') throw new Error('The disk is full.')
            return filter.text === 'not now' ? { saved: false } : { saved: true, rows: list.total }
          }}
        >
          Save as CSV
        </ExportButton>
      </ListToolbar>
      {as === 'table' ? (
        <Table
          {...rows}
          columns={[
            { title: 'Product', cell: name => name },
            { title: 'On hand', cell: name => <Quantity unit="bottles">{name.length}</Quantity>, end: 'units' },
            { title: 'Short by', cell: name => name.length * 111, end: true, comesTo: true },
          ]}
        />
      ) : (
        <List {...rows} className="stock">
          {name => name}
        </List>
      )}
      <ExportNotice file={file} />
      <input className="field" aria-label="Counted" />
      <output aria-label="Notice">{deeds.doneAt()}</output>
    </main>
  )
}
