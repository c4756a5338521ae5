import { t } from '../../../../shared/texts/index.ts'
import { CheckField } from '../../../kit/inputs/field.tsx'
import type { Role } from '../../../kit/reads/staff-and-roles.ts'
import { permissionCountText } from '../../../words/people.ts'

interface RoleChoicesProps {
  roles: readonly Role[]
  isTicked: (roleId: string) => boolean
  onTick: (roleId: string, ticked: boolean) => void
  disabled?: boolean
  readOnly?: boolean
}

/**
 * The roles that a person can have. A role that allows more than the signed-in person may do can be taken away, but not
 * given.
 */
export const RoleChoices = ({ roles, isTicked, onTick, disabled = false, readOnly }: RoleChoicesProps) => (
  <div className="wide staff-ticks">
    {roles.map(({ roleId, name, permissions, grantable }) => (
      <CheckField
        key={roleId}
        label={name}
        figures={permissionCountText(permissions.length)}
        help={!grantable && t('staff.roleBeyond')}
        value={isTicked(roleId)}
        onChange={ticked => onTick(roleId, ticked)}
        disabled={disabled || (!grantable && !isTicked(roleId))}
        readOnly={readOnly}
      />
    ))}
  </div>
)
