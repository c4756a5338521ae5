import { ComingPlace } from '../../coming-place.tsx'

export const ExceptionsScreen = () => <ComingPlace screen="exceptions" />
