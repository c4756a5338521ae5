/*
 * Switches between the register and the duty periods under one head. The remembered view picks a
 * component, which gets the head and the view switch as finished elements and places them in its
 * own layout. The pharmacists are read here and not in the views, because the superintendent line
 * in the head is the same for both.
 */
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { ViewSwitch } from '../../../kit/lists/view-switch.tsx'
import { remembers, useScreenMemory } from '../../../kit/reads/screen-memory.ts'
import { useRead } from '../../../kit/reads/use-read.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { PlaceHead } from '../place-head.tsx'
import { DispensingRecordsView } from './dispensing-records-view.tsx'
import { DutyPeriodsView } from './duty-periods-view.tsx'

const VIEWS = ['records', 'duty'] as const
type View = (typeof VIEWS)[number]
const DISPENSING_VIEW = remembers<View>('dispensing.view', 'records')
/**
 * This table and the next are indexed by the view, so a new entry in VIEWS needs one in each of
 * them.
 */
const VIEW_NAMES = { records: 'dispensing.viewRecords', duty: 'dispensing.viewDuty' } as const
const VIEW_LISTS = { records: DispensingRecordsView, duty: DutyPeriodsView }

/** The dispensing register, and the times when pharmacists were on duty. */
export const DispensingScreen = (props: ScreenProps) => {
  const [view, show] = useScreenMemory(DISPENSING_VIEW)
  // There is no value until the read has succeeded. The intro stays empty until then, so the head
  // doesn't claim too early that there is no superintendent.
  const pharmacists = useRead(() => writerClient.query({ type: 'pharmacists' })).value
  // The capital letter is needed: JSX would take a lowercase name for an HTML element.
  const View = VIEW_LISTS[view]
  return (
    <View
      {...props}
      head={
        <PlaceHead
          title={t('dispensing.title')}
          intro={pharmacists ? superintendentText(pharmacists) : ''}
          onGoTo={props.onGoTo}
        />
      }
      views={
        <ViewSwitch
          label={t('dispensing.view')}
          views={VIEWS}
          shown={view}
          labelOf={one => t(VIEW_NAMES[one])}
          onShow={show}
        />
      }
    />
  )
}

const superintendentText = (pharmacists: readonly RowOf<'pharmacists'>[]): string => {
  const named = pharmacists.find(({ superintendent }) => superintendent)
  return named
    ? t('dispensing.superintendent', { name: named.name, number: named.registration.number })
    : t('dispensing.noSuperintendent')
}
