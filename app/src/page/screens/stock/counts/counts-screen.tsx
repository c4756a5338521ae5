import { ComingPlace } from '../../coming-place.tsx'

export const CountsScreen = () => <ComingPlace screen="counts" />
