import { BATCH_NUMBER_MAX } from '@corvessa/domain-core/rules'
import type { KeyboardEvent } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { useToday } from '../../../kit/formats/clock.ts'
import { CURRENCY, TIME_ZONE } from '../../../kit/formats/country.ts'
import { parseMoney, typedMoney } from '../../../kit/formats/money.ts'
import { useDateField } from '../../../kit/inputs/date-field.tsx'
import { marks } from '../../../kit/keys/marks.ts'
import { baseUnitsText } from '../counted-packs.ts'
import { PackLevelCell, RemoveCell } from '../typed-line.tsx'
import { baseUnitsOf, boxOfLine, type DeliveryDraftLine, type LineField } from './delivery-form.ts'

interface DeliveryLinesProps {
  lines: readonly DeliveryDraftLine[]
  /** The key of the line that was just added, which gets the focus. */
  newest: number | null
  wrongBox: string | null
  onChange: (lines: readonly DeliveryDraftLine[]) => void
  /** Called after the last box of a line, and when a line was removed: the focus goes on to the next line. */
  onLeave: () => void
}

/** The lines of the invoice, as a table of boxes. */
export const DeliveryLines = ({ lines, newest, wrongBox, onChange, onLeave }: DeliveryLinesProps) => {
  if (lines.length === 0) return <p className="empty-place delivery-none">{t('delivery.empty')}</p>
  return (
    <div className="rows" {...marks({ scansGoOn: true })}>
      <table className="table typed-in delivery-lines" aria-label={t('delivery.title')}>
        <thead>
          <tr>
            <th scope="col">{t('delivery.col.line')}</th>
            <th scope="col">{t('delivery.col.product')}</th>
            <th scope="col">{t('delivery.col.pack')}</th>
            <th scope="col" className="end">
              {t('delivery.col.quantity')}
            </th>
            <th scope="col">{t('delivery.col.batch')}</th>
            <th scope="col">{t('delivery.col.expiry')}</th>
            <th scope="col" className="end">
              {t('delivery.col.cost', { currency: CURRENCY.code })}
            </th>
            <td />
          </tr>
        </thead>
        <tbody {...marks({ steps: 'lines' })}>
          {lines.map((line, place) => (
            <DeliveryLine
              key={line.key}
              line={line}
              number={place + 1}
              isNew={line.key === newest}
              wrongBox={wrongBox}
              onChange={changes => onChange(lines.map(one => (one === line ? { ...one, ...changes } : one)))}
              onRemove={() => {
                onChange(lines.filter(one => one !== line))
                onLeave()
              }}
              onLeave={onLeave}
            />
          ))}
        </tbody>
      </table>
    </div>
  )
}

interface DeliveryLineProps extends Pick<DeliveryLinesProps, 'wrongBox' | 'onLeave'> {
  line: DeliveryDraftLine
  /** The number of the line, from 1. */
  number: number
  isNew: boolean
  onChange: (changes: Partial<DeliveryDraftLine>) => void
  onRemove: () => void
}

const DeliveryLine = ({ line, number, isNew, wrongBox, onChange, onRemove, onLeave }: DeliveryLineProps) => {
  const today = useToday(TIME_ZONE)
  const { name, expiry } = line
  const units = baseUnitsOf(line)
  const hasPassed = expiry !== '' && expiry < today

  /** Enter leads from box to box, and from the last one to the next line. */
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== 'Enter' || !(event.target instanceof HTMLInputElement)) return
    event.preventDefault()
    const boxes = [...event.currentTarget.querySelectorAll('input')]
    const next = boxes[boxes.indexOf(event.target) + 1]
    if (next) next.focus()
    else onLeave()
  }

  const box = (field: LineField) => ({
    value: line[field],
    autoComplete: 'off',
    spellCheck: false,
    'aria-invalid': wrongBox === boxOfLine(field, line),
  })
  const day = useDateField({
    'aria-label': t('delivery.label.expiry', { line: number }),
    className: hasPassed ? 'warns' : undefined,
    ...box('expiry'),
    orMonth: true,
    onChange: typed => onChange({ expiry: typed }),
  })

  return (
    <>
      <tr onKeyDown={onKeyDown}>
        <td>{number}</td>
        <th scope="row">
          {name}
          {units !== null && <span className="help">{baseUnitsText(units, line.baseUnit)}</span>}
        </th>
        <PackLevelCell
          label={t('delivery.label.pack', { line: number })}
          line={line}
          onChange={packLevel => onChange({ packLevel })}
        />
        <td className="box end">
          <input
            aria-label={t('delivery.label.quantity', { line: number })}
            inputMode="numeric"
            // biome-ignore lint/a11y/noAutofocus: whoever adds a line goes on in it
            autoFocus={isNew}
            {...box('quantityText')}
            onChange={event => onChange({ quantityText: event.target.value })}
          />
        </td>
        <td className="box">
          <input
            aria-label={t('delivery.label.batch', { line: number })}
            maxLength={BATCH_NUMBER_MAX}
            {...box('batchNumber')}
            onChange={event => onChange({ batchNumber: event.target.value })}
          />
        </td>
        <td className="box">
          <input {...day.box} />
        </td>
        <td className="box end">
          <input
            aria-label={t('delivery.label.cost', { line: number })}
            inputMode="decimal"
            {...box('costText')}
            onChange={event => onChange({ costText: event.target.value })}
            onBlur={() => {
              // Written anew as "12.50", since people compare the costs of several lines.
              const cost = parseMoney(line.costText, CURRENCY)
              const costText = cost === null ? line.costText : typedMoney(cost)
              if (costText !== line.costText) onChange({ costText })
            }}
          />
        </td>
        <RemoveCell label={t('delivery.removeLine', { line: number, name })} onRemove={onRemove} />
      </tr>
      {(day.warning || hasPassed) && (
        <tr className="line-note">
          <td colSpan={8} id={day.warningId}>
            {day.warning ?? t('delivery.expiredWarning')}
          </td>
        </tr>
      )}
    </>
  )
}
