import { useState } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { writerClient } from '../../../../kit/clients/writer-client.ts'
import { formatDay } from '../../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { FormDrawer } from '../../../../kit/inputs/form-drawer.tsx'
import { refuseForm, useSending } from '../../../../kit/inputs/sending.ts'
import { useRefusedScan } from '../../../../kit/keys/use-refused-scan.ts'
import { batchLabel, type ExpiringBatch, quantityText } from '../../batch-words.ts'
import { CountBoxes } from '../../count-boxes.tsx'
import { type CountDraft, countBoxesOf, countParts } from '../../counted-packs.ts'

interface ExpiryCheckProps {
  batch: ExpiringBatch
  onDone: (text: string) => void
  onCancel: () => void
}

/** Counts how much of one batch is really left, by the batch number on the packs. */
export const ExpiryCheck = ({ batch, onDone, onCancel }: ExpiryCheckProps) => {
  const { batchId, baseUnit, expiry, quantity } = batch
  const [draft, type] = useState<CountDraft>({})
  const form = useSending({ otherProblem: 'stock.failed' })
  useRefusedScan(() => form.say(t('counting.scanned')))
  const units = countBoxesOf(batch)
  const name = nameAndStrength(batch)
  const label = batchLabel(batch)

  const record = () =>
    form.send(
      async () => {
        const counted = countParts(units, draft)
        if (!counted.ok) return refuseForm(t('stock.count.empty'), 'count')
        return writerClient.execute({ type: 'recordExpiryCheck', batchId, parts: counted.parts })
      },
      answer => onDone(expiryCheckText(answer, label, baseUnit)),
    )

  return (
    <FormDrawer
      form={form}
      title={t('check.title', { name })}
      intro={t('check.intro', { batch: label, date: formatDay(expiry ?? '') })}
      confirmLabel={t('check.record')}
      cancelLabel={t('check.back')}
      onConfirm={record}
      onCancel={onCancel}
    >
      <dl className="facts in-twos">
        <div>
          <dt>{t('expiring.col.batch')}</dt>
          <dd>{label}</dd>
        </div>
        <div>
          <dt>{t('expiring.col.onRecord')}</dt>
          <dd>{quantityText(quantity, baseUnit)}</dd>
        </div>
      </dl>
      <CountBoxes
        name={name}
        units={units}
        baseUnit={baseUnit}
        draft={draft}
        invalid={form.wrongBox === 'count'}
        onChange={typed => {
          type(typed)
          form.say(null)
        }}
        onSubmit={record}
      />
    </FormDrawer>
  )
}

interface Check {
  counted: number
  expected: number
  moved: number
  totalChange: number
  soldBefore: number
}

/** The count beside what was on record, and where the difference went. */
const expiryCheckText = (check: Check, batch: string, baseUnit: string): string => {
  const { counted, expected, totalChange, soldBefore } = check
  const moved = check.moved + soldBefore
  const units = (amount: number) => quantityText(Math.abs(amount), baseUnit)
  return [
    counted === expected && t('check.result.matches', { batch }),
    soldBefore > 0 && t('check.result.soldBefore', { batch, units: units(soldBefore) }),
    moved > 0 && t('check.result.movedOnto', { batch, units: units(moved) }),
    moved < 0 && t('check.result.movedOff', { batch, units: units(moved) }),
    totalChange > 0 && t('check.result.found', { units: units(totalChange) }),
    totalChange < 0 && t('check.result.short', { units: units(totalChange) }),
  ]
    .filter(said => said !== false)
    .join(' ')
}
