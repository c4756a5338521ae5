/*
 * The side form for a role's name and permissions, used both to add a role and to change one. Each
 * permission is a tick box in the same form as the name, so one set of changes covers both. `save`
 * lays the changed ticks over the role as stored now and answers with its id; `finish` then has
 * the screen read the role again before it forgets what was typed.
 */
import { PERMISSIONS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { CheckField, Field } from '../../../kit/inputs/field.tsx'
import { LockedLine } from '../../../kit/inputs/notice.tsx'
import { refuseForm } from '../../../kit/inputs/sending.ts'
import { useForm } from '../../../kit/inputs/use-form.ts'
import type { Role } from '../../../kit/reads/staff-and-roles.ts'
import { permissionLabel } from '../../../words/people.ts'
import { type SaidAt, StaffSideForm } from './staff-form.tsx'
import { ticksOf, withTicks } from './ticks.ts'

const { execute, query } = writerClient

interface RoleFormProps {
  /** The role to change; null adds a new one. */
  role: Role | null
  /**
   * When false, the role can still be looked at, but its boxes are disabled and a locked line says
   * why.
   */
  editable: boolean
  busy: boolean
  said: SaidAt
  /** Called with the saved role. Answers whether it could be read again, so that the screen shows it. */
  onSaved: (roleId: string, done: string) => Promise<boolean>
  /** Called after a refusal, to read the role again: another PC may have changed it. */
  onRefused: () => void
  onCancel: () => void
}

/** The name of a role, and its permissions. */
export const RoleForm = ({ role, editable, busy, said, onSaved, onRefused, onCancel }: RoleFormProps) => {
  // The permissions as this screen last read them; none for a new role.
  const held = role?.permissions ?? []
  const form = useForm(
    { name: role?.name ?? '', ...ticksOf(PERMISSIONS, held) },
    { otherProblem: 'error.staffOther', boxOf: code => (code === 'roleNameTaken' ? 'name' : ''), onRefused },
  )
  // Holds only what differs from the start. The name is taken out, so that `ticks` has just the
  // permissions; newName is undefined if the name wasn't touched.
  const { name: newName, ...ticks } = form.changed
  const name = form.typed.name.trim()
  // A new role can be sent at any time, so that `save` can say what is missing. An existing one
  // needs a change first.
  const ready = role === null || Object.keys(form.changed).length > 0

  const save = async (): Promise<string> => {
    if (name === '') refuseForm(t('roles.nameNeeded'), 'name')
    // The roles are read again so that the ticks are laid over what the role allows now, which
    // another PC may have changed. If the role is no longer in the list, `held` stands in.
    const now = role && (await query({ type: 'roles' })).find(({ roleId }) => roleId === role.roleId)
    const permissions = withTicks(now?.permissions ?? held, ticks)
    // Judged by the merged result and not by the ticks alone, so unticking the last permission is
    // refused too.
    if (permissions.length === 0) refuseForm(t('roles.needPermission'))
    // A new role gets its id from the writer's answer, and `finish` needs it to show the role.
    if (!role) return (await execute({ type: 'defineRole', name, permissions })).roleId
    const { roleId } = role
    const isTicked = Object.keys(ticks).length > 0
    // Only what was changed is filled in: a mere renaming sends permissions as undefined, and
    // changed ticks alone send the name as undefined.
    await execute({ type: 'changeRole', roleId, name: newName, permissions: isTicked ? permissions : undefined })
    return roleId
  }
  const finish = async (roleId: string) => {
    const read = await onSaved(roleId, role ? t('roles.saved') : t('roles.created', { name }))
    // If the role couldn't be read again, the typed values stay, as the form would otherwise fall
    // back to the old ones.
    if (read) form.forget()
  }
  // Spread after form.box in each field, so these two values win over any of the same name from
  // there.
  const box = { disabled: !editable, readOnly: busy || form.busy }

  return (
    <StaffSideForm
      form={form}
      title={role?.name ?? t('roles.add')}
      said={said}
      busy={busy}
      ready={ready}
      locked={!editable}
      saveLabel={t(role ? 'roles.save' : 'roles.create')}
      onSave={() => ready && form.send(save, roleId => void finish(roleId))}
      onCancel={role ? undefined : onCancel}
    >
      <section className="part">
        {!editable && <LockedLine>{t('roles.ownersOnly')}</LockedLine>}
        <Field label={t('roles.name')} autoFocus={role === null} {...form.box('name')} {...box} />
      </section>
      <section className="part">
        <h2>{t('roles.permissions')}</h2>
        <p className="help">{t('roles.permissionsHelp')}</p>
        <div className="wide staff-ticks">
          {PERMISSIONS.map(permission => (
            <CheckField key={permission} label={permissionLabel(permission)} {...form.box(permission)} {...box} />
          ))}
        </div>
      </section>
    </StaffSideForm>
  )
}
