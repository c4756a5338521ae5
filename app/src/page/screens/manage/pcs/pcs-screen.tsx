import { ComingPlace } from '../../coming-place.tsx'

export const PcsScreen = () => <ComingPlace screen="pcs" />
