import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import type { IconName } from '../../../kit/inputs/icon.tsx'
import type { PagedList } from '../../../kit/lists/paged-list.ts'
import { useRead } from '../../../kit/reads/use-read.ts'

/**
 * The text for an empty list of a forecast. In a pharmacy's first two weeks it says that there is no forecast yet, since
 * nobody can tell how fast anything sells.
 */
export const useNothingExpected = (
  { settled, failed, total }: Pick<PagedList<never>, 'settled' | 'failed' | 'total'>,
  day: string,
  text: string,
): { icon: IconName; text: string } => {
  const empty = settled && !failed && total === 0
  const { state, value } = useRead(
    async () => (empty ? writerClient.query({ type: 'demand', day, filter: 'enough', limit: 1 }) : null),
    `${empty} ${day}`,
  )
  if (state === 'failed') return { icon: 'alert', text: t('list.failed') }
  if (!value) return { icon: 'clipboard', text: t('list.reading') }
  return value.total > 0 ? { icon: 'check', text } : { icon: 'clipboard', text: t('analytics.cover.noHistory') }
}
