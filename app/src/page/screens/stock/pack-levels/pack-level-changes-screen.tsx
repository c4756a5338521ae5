import { ComingPlace } from '../../coming-place.tsx'

export const PackLevelChangesScreen = () => <ComingPlace screen="packLevels" />
