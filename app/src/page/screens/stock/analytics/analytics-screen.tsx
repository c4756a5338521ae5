import { ComingPlace } from '../../coming-place.tsx'

export const AnalyticsScreen = () => <ComingPlace screen="analytics" />
