/*
 * Lists the people who work here, with filters and registration warnings, and shows beside them
 * either the form for a new person or the details of the picked one. Parts of the details report
 * to save, which reads the person again and renews what is shown, while removal goes through
 * remove. Both run inside useDeeds, which keeps each notice under a place made of the person's id
 * and the part. After a deed or a refusal, readAgain renews the list, the roles and the warnings
 * together.
 */
import { STAFF_FILTERS, STAFF_SORTS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { FilterChips, FilterSelect, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePicked } from '../../../kit/lists/picked.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { DeedNotice } from '../../../kit/reads/deed-notice.tsx'
import { ReadFailed } from '../../../kit/reads/read-place.tsx'
import { readPerson } from '../../../kit/reads/staff-and-roles.ts'
import { useDeeds } from '../../../kit/reads/use-deeds.ts'
import { useRead } from '../../../kit/reads/use-read.ts'
import { initialsOf, staffRoleLine } from '../../../words/people.ts'
import type { ViewProps } from '../../screen-props.ts'
import { AddStaffForm } from './add-staff-form.tsx'
import { RegistrationWarnings } from './registration-warnings.tsx'
import { StaffDetail } from './staff-detail.tsx'
import { StaffTags } from './staff-tags.tsx'
import { useAdding } from './use-adding.ts'

const { execute, query } = writerClient

/** The list of people, with the picked one beside it. */
export const StaffView = ({ session, onChanged, views }: ViewProps) => {
  const roles = useRead(() => query({ type: 'roles' }))
  // The choices for roleId are null until the roles have been read, which differs from an empty
  // list of roles.
  const filter = useListFilter('staff.list', {
    narrows: {
      filter: STAFF_FILTERS,
      roleId: { anyOf: roles.latest?.map(({ roleId, name }) => ({ value: roleId, label: name })) ?? null },
    },
    keeps: { sort: STAFF_SORTS },
  })
  const list = useGrowingList(
    filter.asked,
    question => query({ type: 'staffMembers', ...question }),
    person => person.staffMemberId,
  )
  // Asked after the rows of the list, which people wait for.
  const pharmacists = useRead(async () => (session.owner ? query({ type: 'pharmacists' }) : []))
  const { shown, picked, pick, renew, leave } = usePicked(list, {
    readOne: readPerson,
    noneAtFirst: true,
    searchPicks: true,
  })
  const addForm = useAdding()
  const { adding } = addForm

  // One change can touch all three: a role given to somebody alters their row, and a registration
  // alters the warnings.
  const readAgain = () => {
    list.refresh()
    void roles.refresh()
    void pharmacists.refresh()
  }
  // The list is passed with its refresh replaced, so that what useDeeds refreshes includes the
  // roles and the warnings and not just the rows.
  const deeds = useDeeds(
    { ...list, refresh: readAgain },
    // The signed-in person may have changed their own roles or PIN.
    { otherProblem: 'error.staffOther', onChanged: () => onChanged('session'), focus: 'stays' },
  )

  const open = (staffMemberId: string) => {
    deeds.forget()
    // The form for a new person takes the place of the details, so it has to close before a picked
    // person can be seen.
    addForm.close()
    pick(staffMemberId)
  }

  /** Shows a person, even if the filters hide them from the list. */
  const showFound = async (staffMemberId: string) => {
    // Picks the person first, so the choice takes effect before the read is done. The read then
    // supplies the details that a filtered list may not have. If it fails or finds nobody, the
    // pick stays as it is.
    open(staffMemberId)
    const person = await readPerson(staffMemberId).catch(() => null)
    if (person) renew(person)
  }

  const showAdded = (staffMemberId: string, name: string) => {
    // Has to be asked before showFound, which closes the form through open: from then on hasLeft
    // would answer true. If somebody has already left the form, the new person isn't opened and
    // the search isn't focused, but the notice still comes.
    const stays = !addForm.hasLeft()
    if (stays) void showFound(staffMemberId)
    // Comes after showFound because open clears the notices, and it does so before showFound first
    // waits. The other way round, this notice would be gone at once.
    deeds.done(t('staff.added', { name }))
    // The search gets what was typed meanwhile.
    if (stays) deeds.toSearch()
  }

  // Answers whether the person could be read again, which the roles part needs to know before it
  // drops its changes. A part whose change still has to be sent passes it as work.
  const save = async (staffMemberId: string, part: string, done: string, work?: () => Promise<unknown>) => {
    let read = false
    await deeds.save(async () => {
      // Work comes before the read so that the person is read with the change in place. If it
      // rejects, nothing is read, read stays false and the rejection goes to deeds.save.
      await work?.()
      // By now the change is made, so a failed read is turned into null and doesn't count as a
      // failed save.
      const person = await readPerson(staffMemberId).catch(() => null)
      if (person) renew(person)
      read = person !== null
      return done
    }, `${staffMemberId} ${part}`)
    return read
  }

  const remove = (staffMemberId: string) =>
    deeds.run(async () => {
      // If this rejects, leave isn't reached and the person stays picked, with the removal part
      // there to show the problem under the same place.
      await execute({ type: 'removeStaffMember', staffMemberId })
      leave()
      return ''
    }, `${staffMemberId} remove`)

  return (
    <div className="sides" ref={deeds.placeRef}>
      <section className="side-ground">
        <header className="place-head">
          <div>
            <h1>{t('staff.title')}</h1>
            <p className="intro">{t('staff.intro')}</p>
          </div>
          <button
            type="button"
            className="button"
            aria-pressed={adding}
            onClick={() => {
              deeds.forget()
              addForm.open()
            }}
          >
            <Icon name="userPlus" />
            {t('staff.add')}
          </button>
        </header>
        <ReadFailed read={pharmacists} />
        <RegistrationWarnings pharmacists={pharmacists.value ?? []} onShow={id => void showFound(id)} />
        <ListToolbar
          label={t('staff.tab.staff')}
          filter={filter}
          searchLabel={t('staff.search')}
          searchPlaceholder={t('staff.searchPlaceholder')}
          autoFocus
          before={views}
          order={<FilterSort filter={filter} of="sort" words="staff.sort" />}
        >
          <FilterChips filter={filter} of="filter" label="staff.filter" />
          <FilterSelect filter={filter} of="roleId" label="staff.roleFilter" any="staff.anyRole" />
        </ListToolbar>
        <List
          label={t('staff.tab.staff')}
          className="staff-list"
          list={list}
          filter={filter}
          empty={{ icon: 'user', text: t('staff.none') }}
          picked={adding ? null : picked}
          onPick={open}
        >
          {person => (
            <>
              <span className="avatar" aria-hidden="true">
                {initialsOf(person.name)}
              </span>
              <span className="two-lines">
                <b>{person.name}</b>
                <span className="help">{staffRoleLine(person, roles.latest ?? [])}</span>
              </span>
              <StaffTags person={person} you={person.staffMemberId === session.staffMemberId} />
            </>
          )}
        </List>
        <DeedNotice deeds={deeds} />
      </section>
      <aside className="side-paper">
        {adding && (
          <AddStaffForm
            roles={roles}
            mayAddOwner={session.owner}
            said={{ deeds, at: 'add' }}
            onAdded={showAdded}
            onCancel={() => {
              addForm.close()
              leave()
              deeds.toSearch()
            }}
          />
        )}
        {!adding && shown && (
          <StaffDetail
            key={shown.staffMemberId}
            person={shown}
            roles={roles}
            viewer={session}
            busy={deeds.busy}
            saidAt={part => ({ deeds, at: `${shown.staffMemberId} ${part}` })}
            onSaved={(part, done, work) => save(shown.staffMemberId, part, done, work)}
            onRefused={readAgain}
            onRemove={() => remove(shown.staffMemberId)}
          />
        )}
        {!adding && !shown && <p className="empty-place">{t('staff.pick')}</p>}
      </aside>
    </div>
  )
}
