import { t } from '../../../shared/texts/index.ts'

/** A text that says how something went that a person asked for. */
export interface Said {
  text: string
  failed: boolean
}

/** Asks the writer to reach the cloud now, whichever request does so here. */
export const tryToConnect = async (connect: () => Promise<{ reached: boolean }>): Promise<Said> => {
  try {
    const { reached } = await connect()
    return { text: t(reached ? 'backup.reached' : 'backup.notReached'), failed: !reached }
  } catch {
    return { text: t('backup.connectFailed'), failed: true }
  }
}
