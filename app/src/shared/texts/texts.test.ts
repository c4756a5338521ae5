import { expect, test } from 'vitest'
import { t } from './index.ts'

test('a text takes its values once, and what is not there stays visible', () => {
  expect(t('startup.noDatabase', { reason: 'the disk is full, {code}' })).toBe(
    "The database couldn't be opened: the disk is full, {code}",
  )
  expect(t('nav.withBadge', { label: '{badge}', badge: 2 })).toBe('{badge}, 2')
  // @ts-expect-error a text with a placeholder asks for its value
  expect(t('startup.noDatabase')).toBe("The database couldn't be opened: {reason}")
  // @ts-expect-error a key without a text does not compile
  expect(t('no.such {count}', { count: 3 })).toBe('no.such 3')
  // @ts-expect-error nor does one that every record inherits
  expect(t('toString')).toBe('toString')
})
