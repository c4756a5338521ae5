import { DUTY_CONFIRM_AFTER_MS } from '@corvessa/domain-core/rules'
import type { AnswerOf } from '../../kit/clients/writer-client.ts'

/** The pharmacist on duty; null when nobody is. */
export type Duty = AnswerOf<'pharmacistOnDuty'>

/** Whether the pharmacist is to say that they are still there. */
export const dutyConfirmDue = (duty: NonNullable<Duty>, now: number): boolean =>
  duty.confirmDue || now - (duty.confirmedAt ?? duty.startedAt) >= DUTY_CONFIRM_AFTER_MS
