import { HeldEntriesStrip } from './held-entries-strip.tsx'

interface CounterStripsProps {
  /** Somebody is selling: no strip comes, goes or changes by itself until they are done. */
  saleInProgress: boolean
}

/** What this PC does in the background, under the top bar. The first has the most to say. */
export const CounterStrips = ({ saleInProgress }: CounterStripsProps) => (
  <>
    <HeldEntriesStrip hold={saleInProgress} />
  </>
)
