import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { ViewSwitch } from '../../../kit/lists/view-switch.tsx'
import { remembers, useScreenMemory } from '../../../kit/reads/screen-memory.ts'
import { useRead } from '../../../kit/reads/use-read.ts'
import type { HeadedViewProps, ScreenProps } from '../../screen-props.ts'
import { PlaceHead } from '../place-head.tsx'
import { NewReturn } from './new-return.tsx'
import { ReturnsMade } from './returns-made.tsx'

const VIEWS = ['new', 'made'] as const
type View = (typeof VIEWS)[number]
const RETURNS_VIEW = remembers<View>('returns.view', 'new')
const VIEW_NAMES = { new: 'returns.viewNew', made: 'returns.viewMade' } as const

/** New returns, and the list of those that were made. */
export const ReturnsScreen = (props: ScreenProps) => {
  const [view, show] = useScreenMemory(RETURNS_VIEW)
  // A till that can't be read counts as open here: the writer refuses returns into a closed till.
  const till = useRead(() => writerClient.query({ type: 'tillSession' }))
  const tillOpen = till.state !== 'read' || till.value !== null
  const given: HeadedViewProps = {
    ...props,
    head: <PlaceHead title={t('returns.title')} intro={t('returns.intro')} onGoTo={props.onGoTo} />,
    views: (
      <ViewSwitch
        label={t('returns.view')}
        views={VIEWS}
        shown={view}
        labelOf={one => t(VIEW_NAMES[one])}
        onShow={show}
      />
    ),
  }
  return view === 'made' ? <ReturnsMade {...given} /> : <NewReturn {...given} tillOpen={tillOpen} />
}
