import { t } from '../../../shared/texts/index.ts'
import { SUPPORT_NUMBER } from '../formats/support-number.ts'
import { Icon } from './icon.tsx'

export const HelpLine = () => (
  <p className="key-hint">
    <Icon name="message" />
    {t('help.line', { number: SUPPORT_NUMBER })}
  </p>
)
