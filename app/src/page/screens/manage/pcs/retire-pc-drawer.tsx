/*
 * Reports a PC as unused, lost or stolen, after asking for the reason and the sign-in of the
 * online account. The drawer has two views that share one form: first the questions, then, if the
 * answer to the report is 'draining', a view that offers to wait or to retire the PC at once. Both
 * views send through the same report function, and it is the answer that decides between staying
 * open and calling onDone. Closing means onCancel in the first view, but onDone in the second, as
 * the report has been made by then.
 */
import { useId, useState } from 'react'
import type { PcReport } from '../../../../shared/retirements.ts'
import { type MessageKey, t } from '../../../../shared/texts/index.ts'
import type { Pc } from '../../../../shared/writer-requests.ts'
import { errorCodeOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { ChoicesField } from '../../../kit/inputs/choices.tsx'
import { ModalDialog } from '../../../kit/inputs/dialogs.tsx'
import { Field } from '../../../kit/inputs/field.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { KeyCap } from '../../../kit/inputs/key-cap.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { refuseForm } from '../../../kit/inputs/sending.ts'
import { useForm } from '../../../kit/inputs/use-form.ts'
import { marks } from '../../../kit/keys/marks.ts'
import { useRead } from '../../../kit/reads/use-read.ts'
import { pcDisplayName } from '../../../words/pcs.ts'

type Reason = PcReport['reason']

/**
 * The texts that are needed even before a reason is chosen. NOT_CHOSEN and each row of REASONS
 * both fit it, so the drawer can read either without asking which it has.
 */
interface ReasonTexts {
  body: 'pcs.bodyNone' | 'pcs.bodyUnused' | 'pcs.bodyLost'
  button: 'pcs.retireNone' | 'pcs.retireUnused' | 'pcs.retireLost' | 'pcs.retireStolen'
}

/**
 * The button with this text stays disabled, since it needs a reason.
 */
const NOT_CHOSEN: ReasonTexts = { body: 'pcs.bodyNone', button: 'pcs.retireNone' }

/**
 * A reason without a full row doesn't compile. Lost and stolen share their explanation and body,
 * and differ in name, button and closing text.
 */
const REASONS = {
  unused: {
    name: 'pcs.unused',
    what: 'pcs.unusedWhat',
    body: 'pcs.bodyUnused',
    button: 'pcs.retireUnused',
    done: 'pcs.reportedUnused',
  },
  lost: {
    name: 'pcs.lost',
    what: 'pcs.lostWhat',
    body: 'pcs.bodyLost',
    button: 'pcs.retireLost',
    done: 'pcs.reportedLost',
  },
  stolen: {
    name: 'pcs.stolen',
    what: 'pcs.lostWhat',
    body: 'pcs.bodyLost',
    button: 'pcs.retireStolen',
    done: 'pcs.reportedStolen',
  },
} as const satisfies Record<Reason, ReasonTexts & Record<'name' | 'what' | 'done', MessageKey>>

/**
 * The order of the rows above is the order of the choices in the drawer.
 */
const reasons = Object.keys(REASONS) as Reason[]

/**
 * Turns an error code into a sentence. A code without a text of its own ends up as the general
 * refusal.
 */
const refusalText = (code: string, name: string): string => {
  if (code === 'wrongPassword') return t('welcome.wrongPassword')
  if (code === 'notRecorded') return t('pcs.notRecorded', { name })
  return t(code === 'offline' ? 'pcs.offline' : 'pcs.refused')
}

interface RetirePcDrawerProps {
  pc: Pc
  /** Gets the text that says what was done. */
  onDone: (text: string) => void
  onCancel: () => void
}

/** An owner retires another PC, with the password of their online account. It is sent to the cloud, and kept nowhere. */
export const RetirePcDrawer = ({ pc, onDone, onCancel }: RetirePcDrawerProps) => {
  const id = useId()
  const [reason, setReason] = useState<Reason | null>(null)
  // Set by the answer to a report and not unset again: from there the ways out are to leave or to
  // report with retireNow.
  const [draining, setDraining] = useState(false)
  // Kept outside the two views, so that the email and password typed in the first are still there
  // for the second report.
  const form = useForm({ email: '', password: '' }, { meanwhile: 'keysAreDropped' })
  // Undefined until the settings have been read, so the note about the Main PC can appear a little
  // after the drawer opens.
  const mainPc = useRead(() => writerClient.query({ type: 'pharmacySettings' })).value?.mainPc
  const name = pcDisplayName(pc)
  const texts = reason ? REASONS[reason] : NOT_CHOSEN
  const { busy } = form

  // Sends the report. The first try has retireNow false; just the button that doesn't want to wait
  // passes true.
  const report = (retireNow: boolean) => {
    if (!reason) return
    const { typed } = form
    const email = typed.email.trim()
    const send = async () => {
      // These checks run inside the send, so that an empty box is refused in the same way as an
      // answer from the cloud. An email of nothing but spaces counts as empty, while the password
      // is taken exactly as typed.
      if (email === '') refuseForm(t('welcome.signInNeeds'), 'email')
      if (typed.password === '') refuseForm(t('welcome.signInNeeds'), 'password')
      const asked = { deviceId: pc.deviceId, reason, email, password: typed.password }
      // retireNow is left out of an ordinary report instead of being sent as false.
      return writerClient.reportPc(retireNow ? { ...asked, retireNow } : asked).catch(error => {
        const code = errorCodeOf(error)
        // A wrong password points at its box. Other refusals aren't about one box, hence null.
        return refuseForm(refusalText(code, name), code === 'wrongPassword' ? 'password' : null)
      })
    }
    form.send(send, answer => {
      // For example, a first report answered with 'draining' swaps the view and keeps the drawer
      // open. A second one with retireNow that gets another answer ends in onDone, with the text
      // for the reason.
      if (answer === 'draining') setDraining(true)
      else onDone(t(REASONS[reason].done, { name }))
    })
  }

  // Escape, the backdrop and the closing buttons all come here. Nothing happens while a report is
  // under way, so its answer still finds the drawer open.
  const leave = () => {
    if (busy) return
    if (draining) onDone(t('pcs.unusedDraining', { name }))
    else onCancel()
  }
  // Enter in the second view accepts the wait and closes. Retiring at once takes a press of its
  // own button.
  const submit = () => (draining ? leave() : report(false))

  const onKey = (event: KeyboardEvent) => {
    if (event.key === 'Escape') leave()
    // Enter on a button is left to that button. Without this, Enter on the button that keeps the
    // PC would send the report instead.
    if (event.key !== 'Enter' || event.target instanceof HTMLButtonElement) return
    event.preventDefault()
    submit()
  }

  return (
    <ModalDialog
      className="dialog pcs-retire"
      labelledBy={`${id}-title`}
      describedBy={`${id}-body`}
      onKey={onKey}
      onBackdropClick={leave}
    >
      <header className="dialog-head dialog-head-danger">
        <span className="badge-round">
          <Icon name={reason === 'lost' || reason === 'stolen' ? 'alert' : 'lock'} size={24} />
        </span>
        <h2 id={`${id}-title`}>{t(draining ? 'pcs.drainingTitle' : 'pcs.reportTitle', { name })}</h2>
        <p id={`${id}-body`} aria-live="polite">
          {draining ? t('pcs.drainingBody') : t(texts.body, { name })}
        </p>
      </header>
      {!draining && (
        <div className="dialog-fields pcs-retire-fields" ref={form.formRef} {...marks({ neverScanned: true })}>
          <ChoicesField
            label={t('pcs.reportReason')}
            value={reason}
            choices={reasons.map(one => ({ value: one, name: t(REASONS[one].name), help: t(REASONS[one].what) }))}
            readOnly={busy}
            onChange={picked => {
              setReason(picked)
              form.say(null)
            }}
          />
          <div className="pcs-sign-in">
            {mainPc === pc.deviceId && <p className="warning">{t('pcs.mainPcNote', { name })}</p>}
            <p className="help">{t('pcs.reportSignIn')}</p>
            <div className="side-by-side">
              <Field label={t('signup.email')} type="email" {...form.box('email')} />
              <Field label={t('ownerSignIn.password')} type="password" {...form.box('password')} />
            </div>
          </div>
        </div>
      )}
      <ErrorLine>{form.problem}</ErrorLine>
      {draining ? (
        <footer key="draining" className="dialog-actions">
          <button type="button" className="button" disabled={busy} onClick={() => report(true)}>
            {t(busy ? 'pcs.reporting' : 'pcs.dontWait')}
          </button>
          {/* biome-ignore lint/a11y/noAutofocus: there is nothing else to do but to read */}
          <button type="button" className="button button-go" autoFocus disabled={busy} onClick={leave}>
            {t('pcs.drainingDone')}
          </button>
        </footer>
      ) : (
        <footer className="dialog-actions">
          <button type="button" className="button" disabled={busy} onClick={leave}>
            {t('pcs.keep')}
            <KeyCap>Esc</KeyCap>
          </button>
          <button type="button" className="button button-danger" disabled={busy || !reason} onClick={submit}>
            {busy ? t('pcs.reporting') : t(texts.button, { name })}
          </button>
        </footer>
      )}
    </ModalDialog>
  )
}
