/** The screens of a PC that may record nothing: it lacks records that it once made, or has used a place in its chain twice. */
import { useEffect, useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import type { OwnChainView } from '../../../shared/writer-requests.ts'
import { type Said, tryToConnect } from '../../dialogs/backup/try-to-connect.ts'
import { StatusStrip } from '../../frame/strips/status-strip.tsx'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { formatCount } from '../../kit/formats/days.ts'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { useWindowKeys } from '../../kit/keys/use-window-keys.ts'
import { useSeveralPcs } from '../../kit/reads/pcs-list.ts'
import { OwnerVerify } from '../first-owner/owner-verify.tsx'
import './own-chain-screens.css'

type BehindView = Extract<OwnChainView, { state: 'behind' }>

/** Shown when this PC lacks records that it made. Once they are back, it carries on by itself. */
export const OlderCopyScreen = ({ view }: { view: BehindView }) => {
  const alone = !useSeveralPcs()
  const left = Math.max(0, view.need - view.have)
  const waiting = waitingTexts(view, alone)
  const [afresh, setAfresh] = useState(false)
  if (afresh) return <SetUpAfresh onBack={() => setAfresh(false)} />

  return (
    <main className="centred">
      <section className="card own-chain">
        <h1>{t('olderCopy.title')}</h1>
        <p className="intro">{t('olderCopy.body')}</p>
        <div className="own-chain-waiting" aria-live="polite">
          <h2>{waiting.title}</h2>
          <p className="own-chain-left">
            <b>{formatCount(left)}</b> {left === 1 ? t('olderCopy.leftOne') : t('olderCopy.left')}
          </p>
          <p>{waiting.body}</p>
        </div>
        <h2>{t('olderCopy.kept.title')}</h2>
        <p>{alone ? t('olderCopy.kept.bodyAlone') : t('olderCopy.kept.body')}</p>
        {!view.contact && (
          <>
            <h2>{t('olderCopy.hotspot.title')}</h2>
            <ol>
              <li>{t('olderCopy.hotspot.step1')}</li>
              <li>{t('olderCopy.hotspot.step2')}</li>
              <li>{t('olderCopy.hotspot.step3')}</li>
            </ol>
          </>
        )}
        <h2>{t('olderCopy.never.title')}</h2>
        <p>{alone ? t('olderCopy.never.bodyAlone') : t('olderCopy.never.body')}</p>
        {alone && <AfreshButton onClick={() => setAfresh(true)} />}
        {!view.contact && <TryToConnect />}
      </section>
    </main>
  )
}

const waitingTexts = ({ contact, by }: BehindView, alone: boolean): { title: string; body: string } => {
  if (contact) {
    return {
      title: t('olderCopy.coming.title'),
      body: alone ? t('olderCopy.coming.bodyAlone') : t('olderCopy.coming.body'),
    }
  }
  const title = alone ? t('olderCopy.waiting.titleAlone') : t('olderCopy.waiting.title')
  if (by === 'mark') {
    return { title, body: alone ? t('olderCopy.waiting.byMarkAlone') : t('olderCopy.waiting.byMark') }
  }
  return { title, body: alone ? t('olderCopy.waiting.bodyAlone') : t('olderCopy.waiting.body') }
}

const AfreshButton = ({ onClick }: { onClick: () => void }) => (
  <button type="button" className="button" onClick={onClick}>
    {t('retired.afresh.action')}
  </button>
)

/** The way on for a pharmacy's only PC: no other one can retire it. The program ends, and starts again as on a new PC. */
const SetUpAfresh = ({ onBack }: { onBack: () => void }) => (
  <OwnerVerify
    intro={t('olderCopy.afresh.intro')}
    submitLabel={t('retired.afresh.action')}
    callFor={owner => ({ kind: 'setUpAfresh', owner })}
    onBack={onBack}
  />
)

const STATUS_SHOWN_MS = 8000

const TryToConnect = () => {
  const [trying, setTrying] = useState(false)
  const [status, setStatus] = useState<Said | null>(null)

  const tryNow = async () => {
    if (trying) return
    setTrying(true)
    setStatus({ text: t('backup.connecting'), failed: false })
    setStatus(await tryToConnect(writerClient.ownChainConnect))
    setTrying(false)
  }

  useEffect(() => {
    if (trying || !status) return
    const timer = setTimeout(() => setStatus(null), STATUS_SHOWN_MS)
    return () => clearTimeout(timer)
  }, [trying, status])

  useWindowKeys(event => {
    const elsewhere = event.target instanceof Element && event.target.closest('button, a, input, select, textarea')
    if (event.key === 'Enter' && !elsewhere) void tryNow()
  })

  return (
    <footer className="own-chain-try">
      <p role="status" className={status?.failed ? 'warning' : undefined}>
        {status?.text}
      </p>
      <button type="button" className="button button-go" disabled={trying} onClick={() => void tryNow()}>
        {t('backup.tryConnect')}
        <KeyCap>Enter</KeyCap>
      </button>
    </footer>
  )
}

/** Shown when this PC went on recording after that, and so used places of its chain twice. */
export const ChainSplitScreen = () => {
  const alone = !useSeveralPcs()
  const [afresh, setAfresh] = useState(false)
  if (afresh) return <SetUpAfresh onBack={() => setAfresh(false)} />
  return (
    <main className="centred">
      <section className="card own-chain">
        <h1>{t('olderCopy.split.title')}</h1>
        <p className="intro">{t('olderCopy.split.body')}</p>
        <h2>{t('olderCopy.split.keptTitle')}</h2>
        <p>{t('olderCopy.split.kept')}</p>
        <h2>{t('olderCopy.split.nextTitle')}</h2>
        <p>{alone ? t('olderCopy.split.nextAlone') : t('olderCopy.split.next')}</p>
        {alone && <AfreshButton onClick={() => setAfresh(true)} />}
      </section>
    </main>
  )
}

export const OlderCopyCheckingStrip = () => (
  <StatusStrip icon="history" title={t('olderCopy.checking.title')} text={t('olderCopy.checking.body')} />
)
