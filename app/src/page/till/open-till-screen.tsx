import { t } from '../../shared/texts/index.ts'
import { ComingPlace } from '../signed-in/coming-place.tsx'

/** Stands in the sale's place until this PC's till is open. `onOpened` reads the till again. */
export const OpenTillScreen = (_: { onOpened: () => void }) => <ComingPlace name={t('till.openTitle')} />
