import { ComingPlace } from '../../coming-place.tsx'

export const DeliveryScreen = () => <ComingPlace screen="deliveries" />
