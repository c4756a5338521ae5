import { useState } from 'react'
import type { ReplaceView } from '../../../shared/retirements.ts'
import { t } from '../../../shared/texts/index.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { ConfirmDrawer } from '../../kit/inputs/dialogs.tsx'
import { usePoll } from '../../kit/reads/use-poll.ts'
import { StatusStrip } from './status-strip.tsx'

const REPLACING_POLL_MS = 10_000

/** Tells that this PC takes another one's place, which still has records to send. */
export const ReplacingStrip = ({ mayDecide }: { mayDecide: boolean }) => {
  const [replacing, setReplacing] = useState<ReplaceView | null>()
  const [asking, setAsking] = useState(false)
  const [busy, setBusy] = useState(false)
  usePoll(writerClient.replacing, setReplacing, replacing === null ? null : REPLACING_POLL_MS)

  const retireNow = async () => {
    setAsking(false)
    setBusy(true)
    await writerClient.replaceNow().then(setReplacing, () => {})
    setBusy(false)
  }

  if (!replacing) return null
  const name = t('settings.mainPc.pc', { name: replacing.prefix })
  const called = replacing.name
  return (
    <>
      <StatusStrip
        icon="pc"
        title={called ? t('replacing.titleNamed', { name, called }) : t('replacing.title', { name })}
        text={replacingText(replacing, name)}
      >
        {mayDecide && !replacing.retireAsked && (
          <button type="button" className="button" disabled={busy} onClick={() => setAsking(true)}>
            {t('replacing.dontWait')}
          </button>
        )}
      </StatusStrip>
      {asking && (
        <ConfirmDrawer
          tone="proceed"
          title={t('replacing.confirmTitle', { name })}
          body={t('replacing.confirmBody', { name })}
          confirmLabel={t('replacing.confirm')}
          cancelLabel={t('replacing.keepWaiting')}
          onConfirm={() => void retireNow()}
          onCancel={() => setAsking(false)}
        />
      )}
    </>
  )
}

const replacingText = ({ state, retireAsked, reachable }: ReplaceView, name: string): string => {
  if (state === 'offline') return t('replacing.offline')
  if (retireAsked) return t('replacing.retiring')
  return reachable ? t('replacing.reachable', { name }) : t('replacing.unreachable', { name })
}
