/*
 * Lists the roles of the business and, beside the list, draws one form that either adds a role or
 * shows the picked one. The rows come from a single read of people and roles that is joined here,
 * so reading one role again means reading them all. usePicked holds which role is shown, useAdding
 * whether the form for a new one stands in its place, and useDeeds runs the saves and holds their
 * notices. After a save, RoleForm calls finish, which reads the role back and answers whether it
 * could.
 */
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { usePicked } from '../../../kit/lists/picked.ts'
import { DeedNotice } from '../../../kit/reads/deed-notice.tsx'
import { loadStaffAndRoles } from '../../../kit/reads/staff-and-roles.ts'
import { useDeeds } from '../../../kit/reads/use-deeds.ts'
import { permissionCountText } from '../../../words/people.ts'
import type { ViewProps } from '../../screen-props.ts'
import { RoleForm } from './role-form.tsx'
import { useAdding } from './use-adding.ts'

/** All roles of the business, each with the people of this pharmacy who have it. */
const readRoles = async () => {
  const { people, allRoles } = await loadStaffAndRoles()
  // Starts from the roles, so one that nobody here has stays in the list with an empty heldBy.
  // With roles a, b and c, Ama holding a and Kofi holding a and b, the rows get [Ama, Kofi],
  // [Kofi] and [].
  return allRoles.map(role => ({
    ...role,
    heldBy: people.filter(({ roleIds }) => roleIds.includes(role.roleId)).map(({ name }) => name),
  }))
}

type RoleHeld = Awaited<ReturnType<typeof readRoles>>[number]

/**
 * Goes through readRoles so that the answer carries heldBy like a row of the list. Null means that
 * the role is gone, while a failed read rejects.
 */
const readRole = async (roleId: string): Promise<RoleHeld | null> =>
  (await readRoles()).find(role => role.roleId === roleId) ?? null

const heldByText = (names: readonly string[]): string =>
  names.length > 0 ? t('roles.heldBy', { names: names.join(t('list.separator')) }) : t('roles.heldByNobody')

/** The roles, and what each allows. */
export const RolesView = ({ session, onChanged, views }: ViewProps) => {
  const list = useGrowingList(
    {},
    async () => {
      // Every role comes in this one answer, so there is no next page and the total is simply the
      // number of rows.
      const rows = await readRoles()
      return { rows, next: null, total: rows.length }
    },
    role => role.roleId,
  )
  const { shown, picked, pick, show, renew, leave } = usePicked(list, { readOne: readRole, noneAtFirst: true })
  const addForm = useAdding()
  const { adding } = addForm
  /** The role that was saved last. The notice is shown beside that role only. */
  const [savedId, setSavedId] = useState('')
  const deeds = useDeeds(list, {
    otherProblem: 'error.staffOther',
    // The role that changed may be one that the signed-in person has.
    onChanged: () => onChanged('session'),
    focus: 'stays',
  })

  const open = (roleId: string) => {
    deeds.forget()
    // The form for a new role is drawn before any picked one, so without closing it the picked
    // role would stay hidden.
    addForm.close()
    pick(roleId)
  }

  /** Reads the role again before the screen says that it was saved. */
  const finish = async (roleId: string, done: string): Promise<boolean> => {
    let read = false
    setSavedId(roleId)
    await deeds.save(async () => {
      // A failed read counts as a missing role, so it can't reject inside deeds.save and the done
      // text is still returned.
      const role = await readRole(roleId).catch(() => null)
      read = role !== null
      // Here adding is the value from when this finish was drawn, and hasLeft compares it with
      // now. If somebody picked another role while the new one was being saved, added is false,
      // and the new role is renewed without being shown in place of their pick.
      const added = adding && !addForm.hasLeft()
      if (role && added) show(role)
      else if (role) renew(role)
      if (added) addForm.close()
      return done
    }, 'role')
    return read
  }

  return (
    <div className="sides wide-panel" ref={deeds.placeRef}>
      <section className="side-ground">
        <header className="place-head">
          <div>
            <h1>{t('staff.title')}</h1>
            <p className="intro">{t('roles.intro')}</p>
          </div>
          {session.owner && (
            <button
              type="button"
              className="button"
              aria-pressed={adding}
              onClick={() => {
                deeds.forget()
                // Does nothing while the form is already open, so a second press keeps what was
                // typed.
                addForm.open()
              }}
            >
              <Icon name="plus" />
              {t('roles.add')}
            </button>
          )}
        </header>
        {views}
        <List
          label={t('staff.tab.roles')}
          className="staff-roles"
          list={list}
          empty={{ icon: 'key', text: t('roles.none') }}
          picked={adding ? null : picked}
          onPick={open}
        >
          {({ name, permissions, heldBy }) => (
            <span className="two-lines">
              <b>{name}</b>
              <span className="help">
                {permissionCountText(permissions.length)}
                {t('list.separator')}
                {heldByText(heldBy)}
              </span>
            </span>
          )}
        </List>
      </section>
      <aside className="side-paper">
        {adding || shown ? (
          <RoleForm
            key={adding ? 'new' : shown?.roleId}
            role={adding ? null : shown}
            editable={session.owner}
            busy={deeds.busy}
            said={{ deeds, at: !adding && shown?.roleId === savedId ? 'role' : 'other' }}
            onSaved={finish}
            onRefused={list.refresh}
            onCancel={() => {
              addForm.close()
              leave()
              deeds.toSearch()
            }}
          />
        ) : (
          <div className="empty-place">
            <span className="badge-round">
              <Icon name="key" size={24} />
            </span>
            <p>{t('roles.pick')}</p>
            {/* The notice for a role that was saved, but couldn't be read again. */}
            <DeedNotice deeds={deeds} at="role" />
          </div>
        )}
      </aside>
    </div>
  )
}
