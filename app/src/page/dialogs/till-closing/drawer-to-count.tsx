import { t } from '../../../shared/texts/index.ts'
import { DrawerOutcomeLine, type DrawerProblem, openDrawerForCash } from '../../kit/hardware/cash-drawer.tsx'
import { Icon } from '../../kit/inputs/icon.tsx'

/** Whether the cash drawer has opened for the count; null when this PC has none. */
export type DrawerToCount = 'notAsked' | 'opening' | 'opened' | 'openedAlready' | DrawerProblem | null

interface OpenToCountProps {
  drawer: DrawerToCount
  tillSessionId: string
  disabled: boolean
  onDrawer: (drawer: DrawerToCount) => void
}

export const OpenToCount = ({ drawer, tillSessionId, disabled, onDrawer }: OpenToCountProps) => {
  const open = async () => {
    onDrawer('opening')
    onDrawer(await openDrawerForCash({ kind: 'count', tillSessionId }))
  }

  if (drawer === 'opened' || drawer === 'openedAlready') {
    return (
      <p className="key-hint" role="status">
        <Icon name="drawer" />
        {t(`drawer.${drawer}`)}
      </p>
    )
  }
  const working = drawer === 'opening'
  return (
    (working || drawer === 'notAsked') && (
      <button type="button" className="button button-quiet" disabled={working || disabled} onClick={() => void open()}>
        <Icon name="drawer" />
        {t(working ? 'drawer.opening' : 'drawer.openToCount')}
      </button>
    )
  )
}

export const DrawerToCountProblem = ({ drawer, onDrawer }: Pick<OpenToCountProps, 'drawer' | 'onDrawer'>) =>
  typeof drawer === 'object' && drawer && <DrawerOutcomeLine problem={drawer} onOpened={() => onDrawer('opened')} />
