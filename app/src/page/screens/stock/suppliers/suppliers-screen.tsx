import type { ScreenProps } from '../../screen-props.ts'
import { SuppliersList } from './suppliers-list.tsx'
import './suppliers.css'

export const SuppliersScreen = (props: ScreenProps) => <SuppliersList {...props} />
