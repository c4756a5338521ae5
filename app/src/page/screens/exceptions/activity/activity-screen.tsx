import { ComingPlace } from '../../coming-place.tsx'

export const ActivityScreen = () => <ComingPlace screen="activity" />
