import { useState } from 'react'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { useKeyHold } from '../../../kit/keys/use-key-hold.ts'
import { ReadPlace } from '../../../kit/reads/read-place.tsx'
import { useRead } from '../../../kit/reads/use-read.ts'
import type { ViewProps } from '../../screen-props.ts'
import type { ClosedCount, StockCount } from './count-words.tsx'
import { CountingScreen } from './counting/counting-screen.tsx'
import type { ItemToCount } from './counting/use-counting.ts'
import { StockCountsList } from './stock-counts-list.tsx'

interface StockCountsViewProps extends ViewProps {
  toCount: ItemToCount | null
  onCountClosed: () => void
}

/** What has happened to this PC's count since the view was opened. */
interface Counted {
  count: StockCount | null
  /** The item whose boxes open at once. */
  item: ItemToCount | null
  /** The count that was finished or discarded last, and what the screen says of it. */
  closed: ClosedCount | null
}

/** The count that is under way on this PC. When there is none, all counts, to be looked over and approved. */
export const CountsView = ({ toCount, onCountClosed, ...screen }: StockCountsViewProps) => {
  const inProgress = useRead(() => writerClient.query({ type: 'stockCountInProgress' }))
  const [known, know] = useState<Counted | null>(null)
  useKeyHold({ ready: inProgress.state !== 'reading' })

  return (
    <ReadPlace read={inProgress}>
      {atFirst => {
        const { count, item, closed } = known ?? { count: atFirst, item: toCount, closed: null }
        if (!count) {
          return (
            <StockCountsList
              {...screen}
              closed={closed}
              onCounting={(started, again) => know({ count: started, item: again, closed: null })}
            />
          )
        }
        return (
          <CountingScreen
            key={count.countId}
            {...screen}
            count={count}
            toCount={item}
            onClosed={text => {
              know({ count: null, item: null, closed: { countId: count.countId, text } })
              onCountClosed()
              screen.onChanged()
            }}
          />
        )
      }}
    </ReadPlace>
  )
}
