import { t } from '../../shared/texts/index.ts'
import { Icon } from '../inputs/icon.tsx'

/** Nobody's number: each release is built with the real one. */
const NUMBER_OF_NOBODY = '+233 30 000 0000'

const SUPPORT_NUMBER = import.meta.env.CORVESSA_WHATSAPP ?? NUMBER_OF_NOBODY
const NO_BREAK = '\u00a0'

export const HelpLine = () => (
  <p className="key-hint">
    <Icon name="message" />
    {t('help.line', { number: SUPPORT_NUMBER.replaceAll(' ', NO_BREAK) })}
  </p>
)
