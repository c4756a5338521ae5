import { ComingPlace } from '../../coming-place.tsx'

export const ProductGroupsScreen = () => <ComingPlace screen="groups" />
