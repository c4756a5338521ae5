import type { SetupFailure } from '../../../shared/device-setup.ts'
import { type PlainMessageKey, t } from '../../../shared/texts/index.ts'

const FAILURE_KEYS: Record<SetupFailure['code'], PlainMessageKey> = {
  invalidForm: 'welcome.fixFields',
  offline: 'welcome.offline',
  emailTaken: 'welcome.emailTaken',
  wrongPassword: 'welcome.wrongPassword',
  tooManyRequests: 'welcome.tooMany',
  noPharmacy: 'welcome.noPharmacy',
  codeGone: 'welcome.codeGone',
  retired: 'welcome.retired',
  notReplaceable: 'welcome.notReplaceable',
  clockAhead: 'welcome.clockAhead',
  pharmacyLimit: 'welcome.pharmacyLimit',
  refused: 'welcome.refused',
  internal: 'welcome.internal',
}

/** Why a step of setting this PC up failed. */
export const welcomeErrorText = ({ code, wrongDate }: SetupFailure): string =>
  t(wrongDate ? 'welcome.wrongDate' : FAILURE_KEYS[code])
