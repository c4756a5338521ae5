import { ComingPlace } from '../../coming-place.tsx'

export const TaxReportScreen = () => <ComingPlace screen="tax" />
