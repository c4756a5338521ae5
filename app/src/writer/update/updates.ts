/** What the writer has to do with a new version of the program: it tells the page of it, and closes for it. */
import type { Core } from '@corvessa/domain-core'
import type { NotNow, UpdateCloseAnswer, UpdateMoment, UpdateState, UpdateView } from '../../shared/updates.ts'
import type { Operations } from '../page-requests.ts'
import { type ClosingMeans, closeForUpdate, type QuietState } from './closing-for-update.ts'

export interface UpdatesDeps {
  core: Pick<Core, 'query'>
  /** Called when somebody wants to install the update that is ready. */
  onUpdateNow(): void
}

type Busy = Omit<QuietState, 'tillOpen' | 'signedIn'>

export type Updates = ReturnType<typeof openUpdates>

export const openUpdates = ({ core, onUpdateNow }: UpdatesDeps) => {
  let update: UpdateState = { state: 'none' }
  /** Why it wasn't installed when somebody last asked for it. */
  let notNow: NotNow | 'failed' | null = null

  const isTillOpen = async () => (await core.query({ type: 'tillSession' })) !== null

  const view = async (): Promise<UpdateView> =>
    update.state === 'ready'
      ? { state: 'ready', version: update.version, tillOpen: await isTillOpen(), notNow }
      : update

  return {
    requests: {
      update: view,
      updateNow: async () => {
        if (update.state !== 'ready') return null
        notNow = null
        onUpdateNow()
        return null
      },
    } satisfies Operations,

    changed: (next: UpdateState): void => {
      if (versionOf(next) !== versionOf(update)) notNow = next.state === 'ready' && next.failedBefore ? 'failed' : null
      update = next
    },

    close: async (
      moment: UpdateMoment,
      folder: string,
      { busy, ...means }: Omit<ClosingMeans, 'quietState'> & { busy(): Busy },
    ): Promise<UpdateCloseAnswer> => {
      // `busy()` first: a request that ends while the till is being asked for may have opened it.
      const quietState = async () => ({
        ...busy(),
        tillOpen: await isTillOpen(),
        signedIn: (await core.query({ type: 'session' })) !== null,
      })
      const answer = await closeForUpdate(moment, folder, { ...means, quietState })
      if (moment === 'asked' && !answer.apply) notNow = answer.because
      return answer
    },
  }
}

const versionOf = (update: UpdateState): string | null => (update.state === 'none' ? null : update.version)
