import { ComingPlace } from '../../coming-place.tsx'

export const ExpiryScreen = () => <ComingPlace screen="expired" />
