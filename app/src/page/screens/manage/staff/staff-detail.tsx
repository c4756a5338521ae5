/*
 * Draws one person's details as parts that are saved separately, so a change not yet saved in one
 * part needn't go along with another. The roles and PIN parts work alike: their form sends a
 * command through the writer client, then calls onSaved, which reads the person again and puts the
 * notice at that part. Removal only asks its question here and leaves the deed to onRemove. What
 * the person is, and who is looking, decides which parts appear.
 */
import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { Field } from '../../../kit/inputs/field.tsx'
import { LockedLine } from '../../../kit/inputs/notice.tsx'
import { PIN_MIN_DIGITS, pinDigits } from '../../../kit/inputs/pin.ts'
import { refuseForm } from '../../../kit/inputs/sending.ts'
import { useForm } from '../../../kit/inputs/use-form.ts'
import { DeedNotice } from '../../../kit/reads/deed-notice.tsx'
import { ReadPlace } from '../../../kit/reads/read-place.tsx'
import { type Role, readPerson } from '../../../kit/reads/staff-and-roles.ts'
import type { Read } from '../../../kit/reads/use-read.ts'
import { initialsOf, staffRoleLine } from '../../../words/people.ts'
import { RegistrationPart } from './registration-part.tsx'
import { RoleChoices } from './role-choices.tsx'
import { StaffPartForm, type StaffPartProps } from './staff-form.tsx'
import { ticksOf, withTicks } from './ticks.ts'

const { execute } = writerClient

interface StaffDetailProps extends StaffPartProps {
  roles: Read<Role[]>
  /**
   * The signed-in person. Being an owner lets them record a registration, and their id keeps them
   * from being offered their own removal.
   */
  viewer: { staffMemberId: string; owner: boolean }
  onRemove: () => void
}

/** One person: their roles, registration and PIN, each saved by itself. */
export const StaffDetail = ({ roles, viewer, onRemove, ...part }: StaffDetailProps) => {
  const { person } = part
  // An owner gets a sentence in place of the boxes for roles. For anybody else who isn't
  // manageable the boxes are drawn but locked, and the PIN and removal parts are left out.
  const { name, owner, manageable } = person
  return (
    <>
      <header className="side-head staff-head">
        <span className="avatar" aria-hidden="true">
          {initialsOf(name)}
        </span>
        <div>
          <h1>{name}</h1>
          <p className="help">{staffRoleLine(person, roles.latest ?? [])}</p>
        </div>
      </header>
      <div className="side-body">
        {!manageable && (
          <section className="part">
            <LockedLine>{t('staff.cantManage', { name })}</LockedLine>
          </section>
        )}
        {owner ? (
          <section className="part">
            <h2>{t('staff.roles')}</h2>
            <p className="help">{t('staff.ownerAll')}</p>
          </section>
        ) : (
          <ReadPlace read={roles}>{all => <RolesPart {...part} roles={all} />}</ReadPlace>
        )}
        <RegistrationPart {...part} mayRecord={viewer.owner} />
        {manageable && <PinPart {...part} />}
        {manageable && person.staffMemberId !== viewer.staffMemberId && <RemovalPart {...part} onRemove={onRemove} />}
      </div>
    </>
  )
}

/**
 * Shows a box for each role of the business, ticked if the person has it. Saving merges the boxes
 * changed here into the roles the person has at that moment, so the list on the screen is never
 * sent as it stands.
 */
const RolesPart = ({
  person,
  roles,
  busy,
  saidAt,
  onSaved,
  onRefused,
}: StaffPartProps & { roles: readonly Role[] }) => {
  const { staffMemberId, roleIds, manageable } = person
  // With roles a, b and c and a person who has b, the form starts as a false, b true, c false.
  const form = useForm(
    ticksOf(
      roles.map(({ roleId }) => roleId),
      roleIds,
    ),
    { otherProblem: 'error.staffOther', onRefused },
  )
  const choices = (
    <RoleChoices
      roles={roles}
      isTicked={roleId => form.typed[roleId] ?? false}
      onTick={(roleId, ticked) => form.change({ [roleId]: ticked })}
      disabled={!manageable}
      readOnly={busy || form.busy}
    />
  )
  // This return has to come after useForm, because React needs the same hooks in the same order
  // each time the part is drawn.
  if (!manageable) {
    return (
      <section className="part">
        <h2>{t('staff.roles')}</h2>
        <p className="help">{t('staff.rolesHelp')}</p>
        {choices}
      </section>
    )
  }

  const changed = Object.keys(form.changed).length > 0
  const save = async () => {
    const now = await readPerson(staffMemberId)
    // Suppose the person had a and b, and here b was unticked and c ticked. If another PC has
    // added d meanwhile, the fresh read gives a, b, d and the result is a, d, c. The roles known
    // at drawing time serve only if the person isn't found.
    const ticked = withTicks(now?.roleIds ?? roleIds, form.changed)
    // Counts the merged roles, not the boxes on the screen, so a role given on another PC
    // meanwhile counts too.
    if (ticked.length === 0) refuseForm(t('staff.needRole'))
    await execute({ type: 'setStaffRoles', staffMemberId, roleIds: ticked })
  }
  const saved = async () => {
    // The changes are dropped only once the person has been read again. Otherwise the boxes would
    // fall back to the old roles although the new ones were saved.
    if (await onSaved('roles', t('staff.saved'))) form.forget()
  }
  return (
    <StaffPartForm
      form={form}
      title={t('staff.roles')}
      said={saidAt('roles')}
      busy={busy}
      ready={changed}
      saveLabel={t('staff.saveRoles')}
      onSave={() => changed && form.send(save, () => void saved())}
    >
      <p className="help">{t('staff.rolesHelp')}</p>
      {choices}
    </StaffPartForm>
  )
}

const PinPart = ({ person: { staffMemberId, name }, busy, saidAt, onSaved }: StaffPartProps) => {
  const form = useForm({ pin: '' }, { otherProblem: 'error.staffOther', boxOf: () => 'pin' })
  const { pin } = form.typed
  const reset = async () => {
    // The button only looks disabled while the PIN is too short, so submitting still gets here and
    // the box can say what is wrong.
    if (pin.length < PIN_MIN_DIGITS) refuseForm(t('error.invalidPin'), 'pin')
    await execute({ type: 'resetPin', staffMemberId, oneTimePin: pin })
  }
  return (
    <StaffPartForm
      form={form}
      title={t('staff.resetPin')}
      said={saidAt('pin')}
      busy={busy}
      ready={pin.length >= PIN_MIN_DIGITS}
      icon="key"
      saveLabel={t('staff.resetPin')}
      onSave={() =>
        // The box is empty after the first Enter, so a second one saves nothing.
        pin !== '' &&
        form.send(reset, () => {
          // Emptied at once, without waiting for onSaved, since nothing read back belongs in this
          // box. That is also what lets the check for an empty PIN stop a second Enter.
          form.forget()
          void onSaved('pin', t('staff.resetDone', { name }))
        })
      }
    >
      <p className="help">{t('staff.resetHelp')}</p>
      <OneTimePinField box={form.box('pin')} />
    </StaffPartForm>
  )
}

interface OneTimePinFieldProps {
  box: { name: string; value: string; readOnly: boolean; invalid: boolean; onChange: (pin: string) => void }
}

/**
 * The onChange after the spread replaces the one in box, so the text passes through pinDigits
 * before the form gets it. In the other order the form would receive the text as typed.
 */
export const OneTimePinField = ({ box }: OneTimePinFieldProps) => (
  <Field
    label={t('staff.oneTimePin')}
    help={t('staff.oneTimePinHelp')}
    inputMode="numeric"
    {...box}
    onChange={text => box.onChange(pinDigits(text))}
  />
)

const RemovalPart = ({ person: { name }, busy, saidAt, onRemove }: StaffPartProps & { onRemove: () => void }) => {
  const [asking, ask] = useState(false)
  const opener = useRef<HTMLButtonElement>(null)
  const question = t('staff.removeConfirm', { name })
  const keep = () => {
    // The opening button isn't on the page while the question is, so its ref is null. flushSync
    // draws it again before the next line runs; without that, the focus call would find nothing
    // and be skipped.
    flushSync(() => ask(false))
    opener.current?.focus()
  }
  return (
    <section className="part">
      <h2>{t('staff.remove')}</h2>
      <p className="help">{t('staff.removeHelp')}</p>
      {asking ? (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend, and the question is one already
        <div className="staff-question" role="group" aria-label={question}>
          <p>{question}</p>
          <div className="buttons">
            <button type="button" className="button button-danger" aria-disabled={busy} onClick={onRemove}>
              {t('staff.removeYes', { name })}
            </button>
            {/* biome-ignore lint/a11y/noAutofocus: another Enter must not remove anybody */}
            <button type="button" className="button" autoFocus onClick={keep}>
              {t('staff.removeNo')}
            </button>
          </div>
        </div>
      ) : (
        <button ref={opener} type="button" className="button" disabled={busy} onClick={() => ask(true)}>
          {t('staff.remove')}
        </button>
      )}
      <DeedNotice {...saidAt('remove')} />
    </section>
  )
}
