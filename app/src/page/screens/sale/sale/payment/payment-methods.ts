import type { PaymentMethod } from '@corvessa/domain-core/rules'
import type { IconName } from '../../../../kit/inputs/icon.tsx'

/** In the order in which they are offered. */
export const PAYMENT_METHODS = [
  { method: 'cash', key: 'F1', icon: 'cash' },
  { method: 'momo', key: 'F2', icon: 'momo' },
  { method: 'credit', key: 'F3', icon: 'credit' },
] as const satisfies readonly { method: PaymentMethod; key: string; icon: IconName }[]
