import { countedUnit } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { ApprovalDrawer } from '../../../dialogs/approval/approval-drawer.tsx'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { FormDrawer } from '../../../kit/inputs/form-drawer.tsx'
import { refuseForm, useSending } from '../../../kit/inputs/sending.ts'
import { useRefusedScan } from '../../../kit/keys/use-refused-scan.ts'
import type { Session } from '../../session.ts'
import { batchLabel } from '../batch-words.ts'
import { CountBoxes } from '../count-boxes.tsx'
import {
  baseUnitsText,
  type CountDraft,
  countBoxesOf,
  countParts,
  type InPacks,
  isSameDraft,
  packKeyOf,
} from '../counted-packs.ts'

interface WriteOffProps {
  item: InPacks & { stockItemId: string; name: string; strength: string | null }
  batch: { batchId: string; batchNumber: string | null; quantity: number }
  session: Session
  onDone: (text: string) => void
  onCancel: () => void
}

/** Takes damaged, expired or lost stock off a batch: how many, and then who approves it. */
export const WriteOff = ({ item, batch, session, onDone, onCancel }: WriteOffProps) => {
  const { stockItemId, baseUnit } = item
  const { batchId } = batch
  /** The id of the new write-off. It stays the same, so that stock is taken off once, however often that is approved. */
  const [adjustmentId] = useState(() => crypto.randomUUID())
  const [held, hold] = useState(batch.quantity)
  const units = countBoxesOf(item)
  const name = nameAndStrength(item)
  const batchNumber = batchLabel(batch)
  const [all] = useState<CountDraft>({ [packKeyOf(units.at(-1)?.packLevel ?? null)]: String(held) })
  const [draft, type] = useState(all)
  const [quantity, approve] = useState<number | null>(null)
  const form = useSending()
  useRefusedScan(() => {
    form.say(t('writeOff.scanned'))
    // Its digits have replaced the whole batch.
    type(now => (isSameDraft(now, all) ? all : now))
  })

  /** Some of it may have been sold or written off since the list was read. */
  const readHeld = async (): Promise<number> => {
    const { batches } = await writerClient.query({ type: 'stockItemBatches', stockItemId })
    const now = batches.find(one => one.batchId === batchId)?.quantity ?? 0
    hold(now)
    return now
  }

  const next = () =>
    form.send(async () => {
      const counted = countParts(units, draft)
      if (!counted.ok || counted.total === 0) return refuseForm(t('stock.count.empty'), 'count')
      // Said before anybody approves it.
      const now = await readHeld()
      return counted.total > now ? refuseForm(t('writeOff.tooMany'), 'count') : counted.total
    }, approve)

  if (quantity !== null) {
    return (
      <ApprovalDrawer
        action={{ kind: 'stockAdjustment', stockItemId, batchId, quantity }}
        title={t('writeOff.approveTitle', { name })}
        summary={[
          { label: t('writeOff.summary.quantity'), value: baseUnitsText(quantity, baseUnit), lead: true },
          { label: t('writeOff.summary.item'), value: name },
          { label: t('writeOff.summary.batch'), value: batchNumber },
        ]}
        confirmLabel={t('writeOff.confirm')}
        requester={session}
        sentences={{ invalidQuantity: t('writeOff.tooMany') }}
        onApproved={async approvalId => {
          const adjustment = { adjustmentId, stockItemId, batchId, quantity, approvalId }
          const { soldBefore } = await writerClient.execute({ type: 'adjustStock', ...adjustment })
          const done = t('writeOff.done', {
            quantity: formatCount(quantity),
            baseUnit: countedUnit(baseUnit, quantity),
            name,
          })
          return soldBefore === 0 ? done : `${done} ${t('writeOff.soldBefore', { quantity: formatCount(soldBefore) })}`
        }}
        onDone={onDone}
        onCancel={() => {
          approve(null)
          readHeld().catch(() => {}) // it is read again before the next approval
        }}
      />
    )
  }

  return (
    <FormDrawer
      form={form}
      title={t('writeOff.howMany')}
      intro={t('writeOff.howManyIntro', {
        batchNumber,
        name,
        quantity: formatCount(held),
        baseUnit: countedUnit(baseUnit, held),
      })}
      confirmLabel={t('writeOff.next')}
      cancelLabel={t('writeOff.back')}
      onConfirm={next}
      onCancel={onCancel}
    >
      <CountBoxes
        name={name}
        units={units}
        baseUnit={baseUnit}
        draft={draft}
        assumed={draft === all}
        invalid={form.wrongBox === 'count'}
        onChange={typed => {
          // The boxes begin with the whole batch. The first change, in whichever box, replaces that.
          const said = Object.entries(typed).filter(([box, packs]) => packs !== all[box])
          type(draft === all ? Object.fromEntries(said) : typed)
          form.say(null)
        }}
        onSubmit={next}
      />
    </FormDrawer>
  )
}
