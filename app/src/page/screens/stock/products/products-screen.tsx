import { ComingPlace } from '../../coming-place.tsx'

export const ProductsScreen = () => <ComingPlace screen="products" />
