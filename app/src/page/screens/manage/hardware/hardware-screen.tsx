import { ComingPlace } from '../../coming-place.tsx'

export const HardwareScreen = () => <ComingPlace screen="hardware" />
