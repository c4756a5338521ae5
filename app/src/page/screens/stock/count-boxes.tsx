import { countedUnit } from '@corvessa/domain-core/rules'
import { type ReactNode, type Ref, useEffect, useLayoutEffect, useRef } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { ErrorLine } from '../../kit/inputs/notice.tsx'
import { marks } from '../../kit/keys/marks.ts'
import { type CountBox, type CountDraft, countParts, packKeyOf } from './counted-packs.ts'
import './count-boxes.css'

interface CountBoxesProps {
  /** The name of the stock item, for screen readers. */
  name: string
  units: readonly CountBox[]
  baseUnit: string
  draft: CountDraft
  /** Nobody has typed the draft. */
  assumed?: boolean
  invalid?: boolean
  /** A problem, said below the sum, where its room is kept. Left out when it is said elsewhere. */
  problem?: string | null
  onChange: (draft: CountDraft) => void
  onSubmit: () => void
  onCancel?: () => void
  autoFocus?: boolean
  /** The pack level whose box has the focus then; else the first. */
  focusUnit?: string | null
  firstBox?: Ref<HTMLInputElement>
  /** The button beside the sum. */
  children?: ReactNode
}

/** Boxes to count one stock item in, one for each kind of pack, with their sum. */
export const CountBoxes = (props: CountBoxesProps) => {
  const { name, units, baseUnit, draft, invalid = false, problem, autoFocus = false, focusUnit, firstBox } = props
  const counted = countParts(units, draft)
  const focused = Math.max(0, focusUnit ? units.findIndex(({ packLevel }) => packLevel === focusUnit) : 0)
  const row = useRef<HTMLDivElement>(null)

  // Selects the old count, so that typing replaces it.
  useLayoutEffect(() => {
    const box = autoFocus ? row.current?.querySelectorAll('input')[focused] : undefined
    box?.focus()
    box?.select()
  }, [autoFocus, focused])
  // The same where the drawer around the boxes gave the focus to one of them.
  useEffect(() => {
    const box = document.activeElement
    if (box instanceof HTMLInputElement && row.current?.contains(box)) box.select()
  }, [])

  return (
    <div className="counted-boxes">
      <div ref={row} className="count-boxes" {...marks({ assumes: props.assumed })}>
        {units.map(({ packLevel, label, baseUnits }, place) => {
          const key = packKeyOf(packLevel)
          return (
            <label key={key}>
              {t('stock.unitBox', { unit: label })}{' '}
              {baseUnits > 1 && (
                <span className="help">
                  {t('stock.unitSize', { baseUnits, baseUnit: countedUnit(baseUnit, baseUnits) })}
                </span>
              )}
              <input
                ref={place === 0 ? firstBox : undefined}
                inputMode="numeric"
                data-takes-figures
                autoComplete="off"
                aria-label={t('stock.unitLabel', { unit: label, name })}
                aria-invalid={invalid}
                value={draft[key] ?? ''}
                onChange={event => props.onChange({ ...draft, [key]: event.target.value })}
                onKeyDown={event => {
                  const act = { Enter: props.onSubmit, Escape: props.onCancel }[event.key]
                  if (!act) return
                  event.preventDefault()
                  event.stopPropagation()
                  act()
                }}
              />
            </label>
          )
        })}
      </div>
      <div className="count-go">
        <div>
          <p className={counted.ok ? 'count-sum' : 'help count-hint'} aria-live="polite">
            {counted.ok
              ? t('counting.total', { quantity: counted.total, baseUnit: countedUnit(baseUnit, counted.total) })
              : t('counting.entryHint')}
          </p>
          {problem !== undefined && <ErrorLine>{problem}</ErrorLine>}
        </div>
        {props.children}
      </div>
    </div>
  )
}
