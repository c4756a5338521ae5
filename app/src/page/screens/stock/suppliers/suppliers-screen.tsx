import { ComingPlace } from '../../coming-place.tsx'

export const SuppliersScreen = () => <ComingPlace screen="suppliers" />
