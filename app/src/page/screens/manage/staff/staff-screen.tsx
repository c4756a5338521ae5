import { ComingPlace } from '../../coming-place.tsx'

export const StaffScreen = () => <ComingPlace screen="staff" />
