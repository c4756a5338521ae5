import { ComingPlace } from '../../coming-place.tsx'

export const FinishSetupScreen = () => <ComingPlace screen="setup" />
