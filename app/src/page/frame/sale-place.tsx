import type { BackupStatus } from '../../shared/backups.ts'
import type { OwnRetirement } from '../../shared/retirements.ts'
import { useKeyHold } from '../kit/keys/use-key-hold.ts'
import { SaleScreen } from '../screens/sale/sale/sale-screen.tsx'
import { type KeptSale, useSaleInProgress } from '../screens/sale/sale/sale-state.ts'
import type { ScreenProps } from '../screens/screen-props.ts'
import { OpenTillScreen } from '../screens/till/opening/open-till-screen.tsx'
import { TillHandoverScreen } from '../screens/till/opening/till-handover-screen.tsx'
import type { Counter } from './counter.ts'
import { RetiredPcScreen } from './retired/retired-pc-screen.tsx'

interface SalePlaceProps extends ScreenProps {
  counter: Counter
  sale: KeptSale
  /** Undefined until it is known. */
  retirement: OwnRetirement | null | undefined
  backup: BackupStatus
  onSwitch: () => void
  onCount: () => void
}

/** The sale; or, while there is no till open for the money, the screen that opens one. */
export const SalePlace = ({ counter, sale, retirement, backup, onSwitch, onCount, ...props }: SalePlaceProps) => {
  const { till, settings, duty } = counter
  const saleInProgress = useSaleInProgress(sale)
  const ready = till.state !== 'reading' && settings.state !== 'reading' && retirement !== undefined
  useKeyHold({ ready })
  if (!ready) return null
  if (till.value?.handoverDue) return <TillHandoverScreen till={till.value} onCount={onCount} onSwitch={onSwitch} />
  if (retirement && !saleInProgress) {
    const { owner } = props.session
    const tillOpen = till.value !== null
    return <RetiredPcScreen retirement={retirement} owner={owner} backup={backup} tillOpen={tillOpen} />
  }
  if (!till.value) return <OpenTillScreen onOpened={till.refresh} />
  return (
    <SaleScreen
      {...props}
      kept={sale}
      paymentLayout={settings.value?.paymentLayout ?? 'drawer'}
      requirePharmacistForClassA={settings.value?.requirePharmacistForClassA ?? false}
      onSold={duty.refresh}
    />
  )
}
