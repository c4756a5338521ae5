import { useState } from 'react'
import { type AnswerOf, writerClient } from '../../kit/clients/writer-client.ts'
import { CURRENCY } from '../../kit/formats/country.ts'
import { useKeyHold } from '../../kit/keys/use-key-hold.ts'
import { useRead } from '../../kit/reads/use-read.ts'
import { emptyCashCount, type TillCount } from './cash-count.ts'
import type { DrawerToCount } from './drawer-to-count.tsx'
import { MomoReferencesStep } from './momo-references-step.tsx'
import { type RetiredPc, type TillClose, TillCountDrawer } from './till-count-drawer.tsx'

interface CloseTillFlowProps {
  till: NonNullable<AnswerOf<'tillSession'>>
  /** The retired PC whose till is counted here. */
  retired?: RetiredPc
  /** Leaves the till open. */
  onBack: () => void
  onClosed: (close: TillClose) => void
}

/** Closing a till: first the MoMo References that are still missing, then the cash, counted blind. */
export const CloseTillFlow = ({ till, retired, onBack, onClosed }: CloseTillFlowProps) => {
  const missing = useRead(async () => (retired ? [] : writerClient.query({ type: 'momoPaymentsMissingReference' })))
  // If they can't be read, the till is closed without this step: the writer lists the missing references at the close anyway.
  const payments = missing.value ?? []
  const landed = missing.state !== 'reading'
  const [saved, setSaved] = useState<ReadonlyMap<string, string>>(new Map())
  const [counting, setCounting] = useState(false)
  const [count, setCount] = useState<TillCount>({ byNote: true, form: emptyCashCount(CURRENCY), total: '' })
  const [drawer, setDrawer] = useState<DrawerToCount>(retired ? null : 'notAsked')
  useKeyHold({ ready: landed })

  if (!landed) return null
  const withReferences = payments.length > 0
  if (withReferences && !counting) {
    return (
      <MomoReferencesStep
        {...{ till, payments, saved, onBack }}
        onSaved={(paymentId, reference) => setSaved(all => new Map(all).set(paymentId, reference))}
        onDone={() => setCounting(true)}
      />
    )
  }
  return (
    <TillCountDrawer
      {...{ till, retired, count, drawer, onClosed }}
      steps={withReferences}
      onCount={setCount}
      onDrawer={setDrawer}
      onBack={withReferences ? () => setCounting(false) : onBack}
    />
  )
}
