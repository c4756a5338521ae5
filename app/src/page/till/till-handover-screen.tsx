import { t } from '../../shared/texts/index.ts'
import type { AnswerOf } from '../clients/writer-client.ts'
import { ComingPlace } from '../signed-in/coming-place.tsx'

interface TillHandoverScreenProps {
  till: NonNullable<AnswerOf<'tillSession'>>
  onCount: () => void
  onSwitch: () => void
}

/** Stands in the sale's place while somebody else's till has to be counted first. */
export const TillHandoverScreen = ({ till }: TillHandoverScreenProps) => (
  <ComingPlace name={t('till.handoverTitle', { name: till.openedByName })} />
)
