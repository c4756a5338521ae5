import { BATCH_NUMBER_MAX } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { ApprovalDrawer } from '../../../../dialogs/approval/approval-drawer.tsx'
import { type AnswerOf, writerClient } from '../../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../../kit/formats/country.ts'
import { formatDay, formatDayAt, formatMonth } from '../../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { Field, MonthField } from '../../../../kit/inputs/field.tsx'
import { FormDrawer } from '../../../../kit/inputs/form-drawer.tsx'
import { refuseForm } from '../../../../kit/inputs/sending.ts'
import { useForm } from '../../../../kit/inputs/use-form.ts'
import { ReadFailed } from '../../../../kit/reads/read-place.tsx'
import { useRead } from '../../../../kit/reads/use-read.ts'
import type { Session } from '../../../session.ts'
import { batchLabel, type ExpiringBatch } from '../../batch-words.ts'
import { batchCorrectionAction, batchCorrectionForm } from './batch-correction.ts'

const { query, execute } = writerClient

type History = AnswerOf<'batchHistory'>
type Action = Extract<ReturnType<typeof batchCorrectionAction>, { ok: true }>['action']

const BOX_OF_PROBLEM = {
  noNumber: 'batchNumber',
  noExpiry: 'expiry',
  badExpiry: 'expiry',
  unchanged: 'batchNumber',
} as const

interface CorrectBatchProps {
  batch: ExpiringBatch
  session: Session
  onDone: (text: string) => void
  onCancel: () => void
}

/** Corrects a batch's number or expiry. A manager approves it, and the old values are kept. */
export const CorrectBatch = ({ batch, session, onDone, onCancel }: CorrectBatchProps) => {
  const { batchId } = batch
  const name = nameAndStrength(batch)
  const history = useRead(() => query({ type: 'batchHistory', batchId }))
  // Another PC may have corrected the batch since the list was read.
  const form = useForm(batchCorrectionForm(history.value ?? batch), {
    otherProblem: 'stock.failed',
    boxOf: code => (code === 'batchNumberTaken' ? 'batchNumber' : ''),
  })
  const [approving, approve] = useState<{ action: Action; before: History } | null>(null)

  const next = () =>
    form.send(async () => {
      // Fields that weren't changed here keep their value of now, which another PC may have changed.
      const before = await query({ type: 'batchHistory', batchId })
      const corrected = batchCorrectionAction(before, { ...batchCorrectionForm(before), ...form.changed })
      if (!corrected.ok) {
        return refuseForm(t(`correct.problem.${corrected.problem}`), BOX_OF_PROBLEM[corrected.problem])
      }
      const { action } = corrected
      await query({ type: 'batchCorrectionCheck', batchId, batchNumber: action.batchNumber, expiry: action.expiry })
      return { action, before }
    }, approve)

  if (approving) {
    const { action, before } = approving
    const { batchNumber, expiry } = action
    return (
      <ApprovalDrawer
        action={action}
        title={t('correct.approveTitle', { name })}
        summary={[
          changeRow(t('correct.number'), batchLabel(before), batchLabel({ batchNumber })),
          changeRow(t('correct.expiry'), expiryText(before.expiry), expiryText(expiry)),
          { label: t('correct.product'), value: name },
        ]}
        confirmLabel={t('correct.confirm')}
        requester={session}
        onApproved={async approvalId => {
          await execute({ type: 'correctBatch', batchId, batchNumber, expiry, approvalId })
          return t('correct.done', { batch: batchLabel({ batchNumber }), name })
        }}
        onDone={onDone}
        onCancel={() => approve(null)}
      />
    )
  }

  return (
    <FormDrawer
      form={form}
      title={t('correct.title', { name })}
      intro={t('correct.intro')}
      confirmLabel={t('correct.next')}
      cancelLabel={t('check.back')}
      onConfirm={next}
      onCancel={onCancel}
    >
      <Field label={t('correct.number')} maxLength={BATCH_NUMBER_MAX} {...form.box('batchNumber')} />
      <MonthField label={t('correct.expiryMonth')} {...form.box('expiry')} />
      <ReadFailed read={history} />
      {history.value && history.value.changes.length > 0 && <BatchChanges changes={history.value.changes} />}
    </FormDrawer>
  )
}

const changeRow = (label: string, from: string, to: string) =>
  from === to ? { label, value: from } : { label, value: t('correct.change', { from, to }), lead: true }

/** The text of an expiry: a day, or the month of a correction, which means its last day. */
const expiryText = (expiry: string | null): string => {
  if (expiry === null) return t('batch.unknownExpiry')
  return expiry.length > 'YYYY-MM'.length ? formatDay(expiry) : formatMonth(expiry)
}

const BatchChanges = ({ changes }: Pick<History, 'changes'>) => (
  <section className="expiry-history">
    <h3>{t('correct.history')}</h3>
    <ol>
      {changes.map(({ entryId, at, batchNumber, expiry, staffName, approval }) => (
        <li key={entryId}>
          {[
            batchNumber &&
              t('correct.history.number', { from: batchNumber.from ?? t('batch.noNumber'), to: batchNumber.to }),
            expiry && t('correct.history.expiry', { from: expiryText(expiry.from), to: expiryText(expiry.to) }),
          ]
            .filter(Boolean)
            .join(t('list.separator'))}
          <span className="help">
            {[
              formatDayAt(at, TIME_ZONE),
              approval
                ? t('correct.history.approved', { by: staffName ?? '', approver: approval.approvedByName ?? '' })
                : t('correct.history.by', { by: staffName ?? '' }),
            ].join(t('list.separator'))}
          </span>
        </li>
      ))}
    </ol>
  </section>
)
