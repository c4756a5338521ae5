import { ComingPlace } from '../../coming-place.tsx'

export const PricesToReviewScreen = () => <ComingPlace screen="prices" />
