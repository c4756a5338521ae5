import { isLockedOut } from '@corvessa/domain-core/rules'
import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../shared/texts/index.ts'
import { type Executed, errorCodeOf, writerClient } from '../../kit/clients/writer-client.ts'
import { useClock } from '../../kit/formats/clock.ts'
import { errorMessage } from '../../kit/formats/labels.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../kit/inputs/notice.tsx'
import { PinPad } from '../../kit/inputs/pin-pad.tsx'
import { useKeyHold } from '../../kit/keys/use-key-hold.ts'
import type { Person } from '../../kit/reads/staff-and-roles.ts'
import { staffRoleLine } from '../../words/people.ts'
import { LockoutPanel } from './lockout-panel.tsx'
import { PanelPerson } from './panel-person.tsx'
import { PeopleGrid } from './people-grid.tsx'
import { PinChange } from './pin-change.tsx'
import { usePeopleKeys } from './use-people-keys.ts'
import { useStaffAndRoles } from './use-staff-and-roles.ts'
import './sign-in-screen.css'

type SignInAnswer = Executed<'signIn'>

type Entry = { kind: 'typing'; error: string | null } | { kind: 'checking' } | { kind: 'locked'; until: number }

const NOBODY: Person[] = []

const SIGN_IN_TYPING: Entry = { kind: 'typing', error: null }

interface SignInScreenProps {
  /** The person who signed in with a PIN that was given to them, and has still to choose their own. */
  pendingChange: { staffMemberId: string; name: string } | null
  onSignedIn: () => void
  /** The pending change was given up. */
  onSignedOut: () => void
}

/** A person picks their name and types their PIN. */
export const SignInScreen = ({ pendingChange, onSignedIn, onSignedOut }: SignInScreenProps) => {
  const now = useClock()
  const grid = useRef<HTMLDivElement>(null)
  const pinField = useRef<HTMLInputElement>(null)
  const [selected, setSelected] = useState(pendingChange?.staffMemberId ?? null)
  const { staff, person, lockOut } = useStaffAndRoles(selected)
  const keyHold = useKeyHold({ ready: staff !== null })
  const [pin, setPin] = useState('')
  const [held, setEntry] = useState<Entry>(SIGN_IN_TYPING)
  const [changing, setChanging] = useState(pendingChange !== null)

  const entry = held.kind === 'locked' && !isLockedOut(held.until, now) ? SIGN_IN_TYPING : held
  const people = staff?.people ?? NOBODY
  const role = person ? staffRoleLine(person, staff?.allRoles ?? []) : ''

  const nobodyPicked = !person && !changing

  // No other person can be picked while a PIN is being checked: its answer is for the one on the panel.
  const pick = ({ staffMemberId, lockedUntil }: Person) => {
    if (entry.kind === 'checking') return
    setSelected(staffMemberId)
    setPin('')
    setEntry(isLockedOut(lockedUntil, now) ? { kind: 'locked', until: lockedUntil } : SIGN_IN_TYPING)
    pinField.current?.focus() // a second tap on the same name draws no new field
  }

  usePeopleKeys({ grid, people, active: nobodyPicked && people.length > 0, onPick: pick })

  const goBack = () => {
    flushSync(() => {
      setSelected(null)
      setChanging(false)
      setPin('')
      setEntry(SIGN_IN_TYPING)
    })
    const focusTile = () => grid.current?.querySelectorAll('button')[person ? people.indexOf(person) : 0]?.focus()
    focusTile()
    requestAnimationFrame(() => {
      if (document.activeElement === document.body) focusTile()
    })
  }

  const signInWithPin = () => {
    if (!person || entry.kind !== 'typing') return
    const { staffMemberId } = person
    setEntry({ kind: 'checking' })
    const hear = (answer: SignInAnswer) => {
      setPin('')
      if (answer.outcome === 'signedIn') {
        if (!answer.mustChangePin) return onSignedIn()
        setEntry(SIGN_IN_TYPING)
        setChanging(true)
      } else if (answer.outcome === 'wrongPin') {
        const { triesLeft } = answer
        setEntry({
          kind: 'typing',
          error: triesLeft === 1 ? t('signin.wrongPinOne') : t('signin.wrongPin', { count: triesLeft }),
        })
      } else {
        setEntry({ kind: 'locked', until: answer.lockedUntil })
        lockOut(staffMemberId, answer.lockedUntil)
      }
    }
    const refused = (error: unknown) => {
      const code = errorCodeOf(error)
      setPin('')
      setEntry({ kind: 'typing', error: errorMessage(code, 'signin.failed') })
      if (code === 'unknownStaffMember') goBack()
    }
    void keyHold.whileAsking(() =>
      writerClient.execute({ type: 'signIn', staffMemberId, pin }).then(
        answer => () => hear(answer),
        error => () => refused(error),
      ),
    )
  }

  const giveUpChange = () => {
    writerClient.execute({ type: 'signOut' }).catch(() => {})
    if (pendingChange) onSignedOut()
    goBack()
  }

  const panel = () => {
    if (changing) {
      const name = person?.name ?? pendingChange?.name ?? ''
      return <PinChange name={name} role={role} onChanged={onSignedIn} onGivenUp={giveUpChange} />
    }
    if (!person) {
      return (
        <div className="empty-place">
          <span className="badge-round">
            <Icon name="lock" size={22} />
          </span>
          <p>{t('signin.pick')}</p>
        </div>
      )
    }
    return (
      <>
        <PanelPerson name={person.name} role={role} />
        {entry.kind === 'locked' ? (
          <LockoutPanel name={person.name} until={entry.until} now={now} onBack={goBack} />
        ) : (
          <PinPad
            key={person.staffMemberId}
            id="pin"
            label={t('signin.pinLabel', { name: person.name })}
            value={pin}
            onChange={typed => {
              setPin(typed)
              setEntry(SIGN_IN_TYPING)
            }}
            onSubmit={signInWithPin}
            onCancel={() => {
              if (entry.kind !== 'checking') goBack()
            }}
            submitLabel={entry.kind === 'checking' ? t('signin.checking') : t('signin.submit')}
            busy={entry.kind === 'checking'}
            error={entry.kind === 'typing' ? entry.error : null}
            hint={t('signin.keys')}
            inputRef={pinField}
          />
        )}
      </>
    )
  }

  return (
    <main className="sign-in">
      {/* While the names are disabled, the list itself takes the focus, so that it can be scrolled by keyboard. */}
      <section className="sign-in-people" tabIndex={changing ? 0 : undefined}>
        <h1>{t('signin.title')}</h1>
        <p className="intro">{t('signin.intro')}</p>
        <PeopleGrid
          grid={grid}
          people={people}
          roles={staff?.allRoles ?? []}
          picked={selected}
          disabled={changing}
          now={now}
          onPick={pick}
        />
        {staff?.people.length === 0 && <ErrorLine>{t('signin.noNames')}</ErrorLine>}
        {nobodyPicked && people.length > 0 && (
          <p className="key-hint">
            <Icon name="keyboard" />
            {t('signin.typeAhead')}
          </p>
        )}
      </section>
      <section className="sign-in-panel" aria-live="polite">
        {panel()}
      </section>
    </main>
  )
}
