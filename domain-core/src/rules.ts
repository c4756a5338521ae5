/** What the page works with too, so that it reckons as the records do: nothing here needs Node.js. */
export type { Permission } from './people/permissions.ts'
export { isWeakPin } from './people/pins.ts'
export { addCalendarDays, calendarDateAt, timeOfDayAt } from './vocabulary/calendar.ts'
