/*
 * Draws either the people or the roles and hands that view the switch between the two, so each
 * view places it in its own layout. The choice is kept in the screen memory and starts with the
 * people.
 */
import { t } from '../../../../shared/texts/index.ts'
import { ViewSwitch } from '../../../kit/lists/view-switch.tsx'
import { remembers, useScreenMemory } from '../../../kit/reads/screen-memory.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { RolesView } from './roles-view.tsx'
import { StaffView } from './staff-view.tsx'
import './staff.css'

const VIEWS = ['staff', 'roles'] as const
const STAFF_VIEW = remembers<(typeof VIEWS)[number]>('staff.view', 'staff')

/** The people who work here, and the roles. */
export const StaffScreen = (props: ScreenProps) => {
  const [view, show] = useScreenMemory(STAFF_VIEW)
  // These are two different components, so switching makes React drop the state of the one left,
  // such as an open form.
  const View = { staff: StaffView, roles: RolesView }[view]
  return (
    <View
      {...props}
      views={
        <ViewSwitch
          label={t('staff.view')}
          views={VIEWS}
          shown={view}
          labelOf={one => t(`staff.tab.${one}`)}
          onShow={show}
        />
      }
    />
  )
}
