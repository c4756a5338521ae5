/** The names of people, and finding one by typing. */
import type { Permission } from '@corvessa/domain-core/rules'
import { t } from '../../shared/texts/index.ts'

const wordsOf = (name: string): string[] => name.trim().split(/\s+/)

/** The first letters of the first and the last word; one for a name of one word. */
export const initialsOf = (name: string): string => {
  const words = wordsOf(name)
  return [words[0], ...words.slice(1).slice(-1)]
    .map(word => [...(word ?? '')][0]?.toLocaleUpperCase('en') ?? '')
    .join('')
}

export const roleLine = (owner: boolean, roleNames: readonly string[]): string =>
  owner ? t('staff.owner') : roleNames.join(t('list.separator'))

interface WithRoles {
  owner: boolean
  roleIds: readonly string[]
}

export const staffRoleLine = (person: WithRoles, roles: readonly { roleId: string; name: string }[]): string =>
  roleLine(
    person.owner,
    person.roleIds.flatMap(id => roles.find(({ roleId }) => roleId === id)?.name ?? []),
  )

export const permissionLabel = (permission: Permission): string => t(`permission.${permission}`)

export const permissionCountText = (count: number): string =>
  count === 1 ? t('staff.permissionCountOne') : t('staff.permissionCount', { count })

/** The text for a Pharmacist Registration that will soon expire. */
export const registrationExpiringText = (daysLeft: number | null): string => {
  if (!daysLeft) return t('registration.tagExpiringToday')
  return daysLeft === 1 ? t('registration.tagExpiringOne') : t('registration.tagExpiring', { count: daysLeft })
}

/** The person whose name begins with the typed text, or else has a word that does. */
export const findPersonByTyping = <Person extends { name: string }>(
  people: readonly Person[],
  typed: string,
): Person | undefined => {
  if (typed === '') return undefined
  const start = typed.toLocaleLowerCase('en')
  const begins = (text: string) => text.toLocaleLowerCase('en').startsWith(start)
  return people.find(({ name }) => begins(name)) ?? people.find(({ name }) => wordsOf(name).some(begins))
}

/** The time left until an instant, as minutes and seconds. */
export const countdownText = (until: number, now: number): string => {
  const seconds = Math.max(0, Math.ceil((until - now) / 1000))
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}
