import { ComingPlace } from '../../coming-place.tsx'

export const ImportScreen = () => <ComingPlace screen="import" />
