/** For screens where one row after the other is decided: prices, merges and pack levels. */
import type { ReactNode } from 'react'
import type { PagedList } from '../../kit/lists/paged-list.ts'
import { DeedNotice } from '../../kit/reads/deed-notice.tsx'
import { type Deeds, useDeeds } from '../../kit/reads/use-deeds.ts'
import './decisions.css'

/** After each decision, done or refused, the list begins at its first page again. */
export const useDecisions = <Row,>(list: PagedList<Row>, onChanged: () => void): Deeds =>
  useDeeds({ ...list, refresh: list.restart }, { otherProblem: 'error.changeOther', onChanged })

interface DecisionsPlaceProps {
  deeds: Deeds
  title: string
  intro?: string
  /** Leads back to where the screen was opened. */
  back?: ReactNode
  /** The toolbar and the table. */
  children: ReactNode
}

/**
 * A screen whose table has the whole window. Below it a line says what was just decided, in sight however far the table is
 * scrolled.
 */
export const DecisionsPlace = ({ deeds, title, intro, back, children }: DecisionsPlaceProps) => (
  <div className="one-side decisions" ref={deeds.placeRef}>
    <section className="side-ground one-side table-place">
      <header className="place-head">
        <div>
          <h1>{title}</h1>
          {intro && <p className="intro">{intro}</p>}
        </div>
        {back}
      </header>
      {children}
    </section>
    <div className="decisions-said">
      <DeedNotice deeds={deeds} />
    </div>
  </div>
)

interface DecisionButtonProps {
  /** The text of the button, and what a screen reader says, which names the row. */
  text: string
  says: string
  deeds: Deeds
  onPress: () => void
}

export const DecisionButton = ({ text, says, deeds, onPress }: DecisionButtonProps) => (
  <button
    type="button"
    className="button"
    aria-label={says.startsWith(text) ? says : `${says}: ${text}`}
    aria-disabled={deeds.busy}
    onClick={onPress}
  >
    {text}
  </button>
)
