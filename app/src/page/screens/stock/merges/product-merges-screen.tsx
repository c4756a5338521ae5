import { ComingPlace } from '../../coming-place.tsx'

export const ProductMergesScreen = () => <ComingPlace screen="merges" />
