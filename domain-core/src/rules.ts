/** The rules that the page works with too, so that it reckons as the records do: nothing here needs Node.js. */
export { addCalendarDays, calendarDateAt, timeOfDayAt } from './vocabulary/calendar.ts'
