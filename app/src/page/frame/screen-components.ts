import type { ComponentType } from 'react'
import { CreditAccountsScreen } from '../screens/credit/credit/credit-accounts-screen.tsx'
import { PatientsScreen } from '../screens/credit/patients/patients-screen.tsx'
import type { ScreenId } from '../screens/navigation.ts'
import { DispensingScreen } from '../screens/sale/dispensing/dispensing-screen.tsx'
import { ReceiptsScreen } from '../screens/sale/receipts/receipts-screen.tsx'
import { ReturnsScreen } from '../screens/sale/returns/returns-screen.tsx'
import type { ScreenProps } from '../screens/screen-props.ts'
import { TillScreen } from '../screens/till/till/till-screen.tsx'

/** What is shown as each screen; they join here one by one. The sale has a place of its own: see sale-place.tsx. */
export const SCREEN_COMPONENTS: Partial<Record<ScreenId, ComponentType<ScreenProps>>> = {
  returns: ReturnsScreen,
  receipts: ReceiptsScreen,
  dispensing: DispensingScreen,
  till: TillScreen,
  credit: CreditAccountsScreen,
  patients: PatientsScreen,
}
