/*
 * The side form that adds a staff member with a name, roles or ownership, and a one-time PIN.
 * Pressing save runs `add`, which checks the boxes in turn and then sends the command; after
 * success onAdded gets the id made here and the trimmed name. A refusal by the writer is led back
 * to the box it concerns through BOXES.
 */
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { CheckField, Field } from '../../../kit/inputs/field.tsx'
import { PIN_MIN_DIGITS } from '../../../kit/inputs/pin.ts'
import { refuseForm } from '../../../kit/inputs/sending.ts'
import { useForm } from '../../../kit/inputs/use-form.ts'
import { ReadPlace } from '../../../kit/reads/read-place.tsx'
import type { Role } from '../../../kit/reads/staff-and-roles.ts'
import type { Read } from '../../../kit/reads/use-read.ts'
import { RoleChoices } from './role-choices.tsx'
import { OneTimePinField } from './staff-detail.tsx'
import { type SaidAt, StaffSideForm } from './staff-form.tsx'

interface AddStaffFormProps {
  roles: Read<Role[]>
  /**
   * When false, the owner box isn't drawn, so `owner` stays false and at least one role is needed.
   */
  mayAddOwner: boolean
  said: SaidAt
  onAdded: (staffMemberId: string, name: string) => void
  onCancel: () => void
}

/** The wrong box, by the code of the writer's refusal. */
const BOXES: Record<string, string> = { staffNameTaken: 'name', invalidPin: 'pin', weakPin: 'pin' }

/**
 * The starting values, and so also what the form compares with to see what was changed.
 */
const NOBODY: { name: string; owner: boolean; roleIds: readonly string[]; pin: string } = {
  name: '',
  owner: false,
  roleIds: [],
  pin: '',
}

export const AddStaffForm = ({ roles, mayAddOwner, said, onAdded, onCancel }: AddStaffFormProps) => {
  /** The id of the new person. It stays the same, so that they are added once, however often the form is sent. */
  const [staffMemberId] = useState(() => crypto.randomUUID())
  // A refusal code that BOXES doesn't know points to no box, so its message belongs to the form as
  // a whole.
  const form = useForm(NOBODY, { otherProblem: 'error.staffOther', boxOf: code => BOXES[code] ?? '' })
  const { name, owner, roleIds, pin } = form.typed

  // The checks follow the order of the boxes on the form, and the first that fails ends the
  // sending before the writer is called.
  const add = async () => {
    if (name.trim() === '') refuseForm(t('staff.nameNeeded'), 'name')
    // An owner needs no roles. The refusal names no box, because the roles are a group of ticks
    // and not one field.
    if (!owner && roleIds.length === 0) refuseForm(t('staff.needRole'))
    // Only the length is checked here. The writer may still refuse the PIN as invalid or weak, and
    // both codes lead back to the same box.
    if (pin.length < PIN_MIN_DIGITS) refuseForm(t('error.invalidPin'), 'pin')
    // Roles that were ticked before the owner box stay in the form but are not sent, so unticking
    // the owner box brings them back.
    return writerClient.execute({
      type: 'addStaffMember',
      staffMemberId,
      name,
      owner,
      roleIds: owner ? [] : roleIds,
      oneTimePin: pin,
    })
  }

  // `ready` is always true here, so the button can be pressed with boxes still empty and `add`
  // says what is missing.
  return (
    <StaffSideForm
      form={form}
      title={t('staff.addTitle')}
      said={said}
      busy={false}
      ready
      saveLabel={t('staff.addSubmit')}
      onSave={() => form.send(add, () => onAdded(staffMemberId, name.trim()))}
      onCancel={onCancel}
    >
      <section className="part">
        <Field label={t('staff.name')} autoFocus {...form.box('name')} />
      </section>
      <section className="part">
        <h2>{t('staff.roles')}</h2>
        {mayAddOwner && <CheckField label={t('staff.makeOwner')} {...form.box('owner')} />}
        {!owner && (
          <ReadPlace read={roles}>
            {all => (
              <RoleChoices
                roles={all}
                isTicked={roleId => roleIds.includes(roleId)}
                onTick={(roleId, ticked) =>
                  form.change({ roleIds: ticked ? [...roleIds, roleId] : roleIds.filter(id => id !== roleId) })
                }
                readOnly={form.busy}
              />
            )}
          </ReadPlace>
        )}
      </section>
      <section className="part">
        <OneTimePinField box={form.box('pin')} />
      </section>
    </StaffSideForm>
  )
}
