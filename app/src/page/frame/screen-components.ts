import type { ComponentType } from 'react'
import { CreditAccountsScreen } from '../screens/credit/credit/credit-accounts-screen.tsx'
import { PatientsScreen } from '../screens/credit/patients/patients-screen.tsx'
import { ActivityScreen } from '../screens/exceptions/activity/activity-screen.tsx'
import { ExceptionsScreen } from '../screens/exceptions/exceptions/exceptions-screen.tsx'
import { TaxReportScreen } from '../screens/exceptions/tax/tax-report-screen.tsx'
import { ProductGroupsScreen } from '../screens/manage/groups/product-groups-screen.tsx'
import { HardwareScreen } from '../screens/manage/hardware/hardware-screen.tsx'
import { PcsScreen } from '../screens/manage/pcs/pcs-screen.tsx'
import { SettingsScreen } from '../screens/manage/settings/settings-screen.tsx'
import { FinishSetupScreen } from '../screens/manage/setup/finish-setup-screen.tsx'
import { StaffScreen } from '../screens/manage/staff/staff-screen.tsx'
import type { ScreenId } from '../screens/navigation.ts'
import { DispensingScreen } from '../screens/sale/dispensing/dispensing-screen.tsx'
import { ReceiptsScreen } from '../screens/sale/receipts/receipts-screen.tsx'
import { ReturnsScreen } from '../screens/sale/returns/returns-screen.tsx'
import type { ScreenProps } from '../screens/screen-props.ts'
import { AnalyticsScreen } from '../screens/stock/analytics/analytics-screen.tsx'
import { CountsScreen } from '../screens/stock/counts/counts-screen.tsx'
import { DeliveryScreen } from '../screens/stock/deliveries/delivery-screen.tsx'
import { ExpiryScreen } from '../screens/stock/expired/expiry-screen.tsx'
import { ImportScreen } from '../screens/stock/import/import-screen.tsx'
import { ProductMergesScreen } from '../screens/stock/merges/product-merges-screen.tsx'
import { PackLevelChangesScreen } from '../screens/stock/pack-levels/pack-level-changes-screen.tsx'
import { PricesToReviewScreen } from '../screens/stock/prices/prices-to-review-screen.tsx'
import { ProductsScreen } from '../screens/stock/products/products-screen.tsx'
import { SuppliersScreen } from '../screens/stock/suppliers/suppliers-screen.tsx'
import { TillScreen } from '../screens/till/till/till-screen.tsx'

/** The component of each screen, in the order of the navigation. The sale has its own place: see sale-place.tsx. */
export const SCREEN_COMPONENTS: Record<Exclude<ScreenId, 'sale'>, ComponentType<ScreenProps>> = {
  returns: ReturnsScreen,
  receipts: ReceiptsScreen,
  dispensing: DispensingScreen,
  till: TillScreen,
  credit: CreditAccountsScreen,
  patients: PatientsScreen,
  products: ProductsScreen,
  prices: PricesToReviewScreen,
  packLevels: PackLevelChangesScreen,
  merges: ProductMergesScreen,
  deliveries: DeliveryScreen,
  suppliers: SuppliersScreen,
  counts: CountsScreen,
  expired: ExpiryScreen,
  analytics: AnalyticsScreen,
  import: ImportScreen,
  exceptions: ExceptionsScreen,
  activity: ActivityScreen,
  tax: TaxReportScreen,
  staff: StaffScreen,
  groups: ProductGroupsScreen,
  settings: SettingsScreen,
  pcs: PcsScreen,
  hardware: HardwareScreen,
  setup: FinishSetupScreen,
}
