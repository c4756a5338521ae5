import type { Family } from './family.ts'

export const olderCopy = {
  'olderCopy.checking.title': 'Checking this PC’s records with Corvessa online',
  'olderCopy.checking.body': 'Signing in may take a few seconds while it does.',
  'olderCopy.title': 'Some of this PC’s records are missing',
  'olderCopy.body':
    'They were damaged, or its data was put back to an older copy. So that nothing is recorded twice in one place, it records nothing until they are back. Then it carries on by itself.',
  'olderCopy.coming.title': 'Its later records are coming back',
  'olderCopy.coming.body': 'From Corvessa online and the pharmacy’s other PCs. Leave this PC on and connected.',
  'olderCopy.coming.bodyAlone': 'From Corvessa online. Leave this PC on and connected.',
  'olderCopy.waiting.title': 'Waiting to reach Corvessa online or another PC',
  'olderCopy.waiting.body':
    'Corvessa online, or another PC of this pharmacy, holds this PC’s later records. Connect this PC to the internet or the shop’s Wi‑Fi, and they come back.',
  'olderCopy.waiting.byMark':
    'This PC remembers making them. Connect it to the internet or the shop’s Wi‑Fi, and they come back from Corvessa online or another PC of this pharmacy.',
  'olderCopy.waiting.titleAlone': 'Waiting to reach Corvessa online',
  'olderCopy.waiting.bodyAlone':
    'Corvessa online holds this PC’s later records. Connect this PC to the internet, and they come back.',
  'olderCopy.waiting.byMarkAlone':
    'This PC remembers making them. Connect it to the internet, and they come back from Corvessa online.',
  'olderCopy.kept.bodyAlone': 'Every sale and change made on this PC before stays as it was.',
  'olderCopy.kept.title': 'Everything else is kept',
  'olderCopy.kept.body':
    'Every sale and change made on this PC before stays as it was. Stock can be looked up on another PC meanwhile.',
  'olderCopy.left': 'records still to come back',
  'olderCopy.leftOne': 'record still to come back',
  'olderCopy.hotspot.title': 'Get this PC online for a minute with your phone',
  'olderCopy.hotspot.step1': 'On your phone, turn on Mobile hotspot.',
  'olderCopy.hotspot.step2':
    'On this PC, click the Wi‑Fi icon at the bottom right of the screen, choose your phone’s hotspot and press Connect.',
  'olderCopy.hotspot.step3': 'Press Try to connect. This PC gets its later records back.',
  'olderCopy.never.title': 'If they don’t come back',
  'olderCopy.never.body':
    'If this PC’s later records were never sent anywhere, they can’t come back. Ask the Owner to retire this PC on another PC (Manage › PCs › Retire…), then to set it up afresh here.',
  'olderCopy.never.bodyAlone':
    'If this PC’s later records were never sent anywhere, they can’t come back. To go on selling, the Owner sets this PC up afresh.',
  'olderCopy.afresh.intro':
    'Corvessa starts again as on a new PC, for which it needs the internet. When it asks which PC it replaces, choose this one. What Corvessa online has comes back. Everything else stays on this PC’s disk: in Manage › PCs, “Read its drive…” brings back what fits, from the file pharmacy-….db in its Corvessa folder.',
  'olderCopy.afresh.back': 'Back',
  'olderCopy.split.title': 'This PC’s records no longer match the other PCs’',
  'olderCopy.split.body':
    'It recorded something at a place in its records it had already used, after its data was put back to an older copy. So that the pharmacy’s records stay whole, it has stopped recording.',
  'olderCopy.split.keptTitle': 'What is kept',
  'olderCopy.split.kept':
    'Everything Corvessa online and the other PCs hold is safe. What this PC recorded since its data was put back may be only on this PC.',
  'olderCopy.split.nextTitle': 'What to do',
  'olderCopy.split.next':
    'Ask the Owner to retire this PC on another PC (Manage › PCs › Retire…), then to set it up afresh here. Then count the stock and the cash, as after a Data Loss.',
  'olderCopy.split.nextAlone':
    'To go on selling, the Owner sets this PC up afresh. Then count the stock and the cash, as after a Data Loss.',
} as const satisfies Family<'olderCopy'>
