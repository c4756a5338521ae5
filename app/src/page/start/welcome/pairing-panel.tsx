import { PAIRING_CODE_TTL_MS } from '@corvessa/cloud/pairing'
import { useState } from 'react'
import type { SetupFailure, ShownCode } from '../../../shared/device-setup.ts'
import { t } from '../../../shared/texts/index.ts'
import { callDevice } from '../../kit/clients/device-client.ts'
import { useClock } from '../../kit/formats/clock.ts'
import { welcomeErrorText } from '../../kit/inputs/device-failures.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { WarningLine } from '../../kit/inputs/notice.tsx'
import { usePoll } from '../../kit/reads/use-poll.ts'
import { countdownText } from '../../words/people.ts'

const CODE_CHECK_EVERY_MS = 4000

interface Notice {
  text: string
  offline: boolean
}

interface PairingPanelProps {
  /** Null when the code shown before has run out. */
  code: ShownCode | null
  onLeave: () => void
}

/** Shows a code. With it, the Owner lets this PC into their pharmacy from their phone. */
export const PairingPanel = ({ code: firstCode, onLeave }: PairingPanelProps) => {
  const now = useClock()
  const [code, setCode] = useState(firstCode)
  const [asking, setAsking] = useState(false)
  const [leaving, setLeaving] = useState(false)
  const [notice, setNotice] = useState<Notice | null>(null)
  const live = code !== null && now < code.expiresAt

  const noticeOf = (failure: SetupFailure, text = welcomeErrorText(failure)): Notice => ({
    text,
    offline: failure.code === 'offline',
  })

  const askCode = async () => {
    if (asking) return
    setAsking(true)
    const answer = await callDevice({ kind: 'askCode' })
    setAsking(false)
    setNotice(answer.ok ? null : noticeOf(answer.failure))
    if (answer.ok && answer.status.kind === 'pairing') setCode(answer.status.code)
  }

  const leave = () => {
    setLeaving(true)
    void callDevice({ kind: 'leaveCode' }).then(onLeave)
  }

  return (
    <div className="welcome-form">
      <header>
        <h1>{t('pairing.title')}</h1>
        <p className="intro">{t('pairing.intro')}</p>
      </header>
      {live ? (
        <section className="code-card">
          {!leaving && (
            <CodeCheck
              key={code.code}
              onChecked={failure => {
                setNotice(failure && noticeOf(failure, failure.code === 'offline' ? t('pairing.offline') : undefined))
              }}
              onGone={() => setCode(null)}
            />
          )}
          <p className="code">
            <span aria-hidden="true">{pairingCodeText(code.code)}</span>
            <span className="heard">{t('pairing.codeSpoken', { letters: [...code.code].join(' ') })}</span>
          </p>
          <p className="code-wait" role="status">
            <i className="pulse" />
            {t('pairing.waiting')}
          </p>
          <p className="code-left figures">{t('pairing.runsOut', { time: countdownText(code.expiresAt, now) })}</p>
        </section>
      ) : (
        <section className="code-card">
          <div role="status">
            <h2>{asking && code === null ? t('pairing.asking') : t('pairing.goneTitle')}</h2>
            <p>{t('pairing.goneBody', { minutes: PAIRING_CODE_TTL_MS / 60_000 })}</p>
          </div>
          <button
            key={String(asking)} // drawn anew after each try: a disabled button loses the focus, and `autoFocus` gives it back
            type="button"
            className="button button-go"
            // biome-ignore lint/a11y/noAutofocus: it is the one thing to do now
            autoFocus
            disabled={asking || leaving}
            onClick={() => void askCode()}
          >
            {asking ? t('pairing.asking') : t('pairing.newCode')}
          </button>
        </section>
      )}
      <section className="code-steps">
        <h2>{t('pairing.stepsTitle')}</h2>
        <ol>
          <li>{t('pairing.stepOpen')}</li>
          <li>{t('pairing.stepPharmacy')}</li>
          <li>{t('pairing.stepCode')}</li>
        </ol>
        <p className="key-hint">
          <Icon name="lock" />
          {t('pairing.safety')}
        </p>
      </section>
      <footer className="panel-foot">
        <WarningLine icon={notice?.offline ? 'wifi' : 'alert'}>{notice?.text ?? null}</WarningLine>
        {/* biome-ignore lint/a11y/noAutofocus: while the code waits there is nothing else to press */}
        <button type="button" className="button" autoFocus={live} disabled={leaving} onClick={leave}>
          {t('pairing.back')}
        </button>
      </footer>
    </div>
  )
}

/** The code in two halves, which are easier to read off the screen. */
const pairingCodeText = (code: string): string => `${code.slice(0, 4)}-${code.slice(4)}`

interface CodeCheckProps {
  onChecked: (failure: SetupFailure | null) => void
  onGone: () => void
}

/** Asks whether the code was approved, for as long as it is shown. A check that fails stops nothing. */
const CodeCheck = ({ onChecked, onGone }: CodeCheckProps) => {
  usePoll(
    () => callDevice({ kind: 'checkCode' }),
    answer => {
      onChecked(answer.ok ? null : answer.failure)
      if (answer.ok && answer.status.kind === 'pairing' && answer.status.code === null) onGone()
    },
    CODE_CHECK_EVERY_MS,
    { firstAfterMs: CODE_CHECK_EVERY_MS },
  )
  return null
}
