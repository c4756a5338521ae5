import type { ReactNode } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatDayAt, formatTime } from '../../../kit/formats/days.ts'
import './till-place.css'

export const tillMoment = (at: number): string =>
  t('till.lastClosedWhen', { date: formatDayAt(at, TIME_ZONE), time: formatTime(at, TIME_ZONE) })

interface TillPlaceProps {
  title: string
  intro: string
  facts: readonly { label: string; value: ReactNode }[] | null
  note?: ReactNode
  /** The steps that get the till ready. They stand where the basket will be. */
  children: ReactNode
  foot: ReactNode
}

/** The frame of screens that stand in place of the sale until the till is open. */
export const TillPlace = ({ title, intro, facts, note, children, foot }: TillPlaceProps) => (
  <div className="sides">
    <section className="side-ground till-place">
      <h1>{title}</h1>
      <p className="intro">{intro}</p>
      {facts && (
        <dl className="facts">
          {facts.map(({ label, value }) => (
            <div key={label}>
              <dt>{label}</dt>
              <dd>{value}</dd>
            </div>
          ))}
        </dl>
      )}
      {note}
    </section>
    <section className="side-paper">
      <div className="side-body till-entry">{children}</div>
      <footer className="side-foot">{foot}</footer>
    </section>
  </div>
)
