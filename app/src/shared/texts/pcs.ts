import type { Family } from './family.ts'

export const pcs = {
  'pcs.title': 'PCs',
  'pcs.intro':
    'The pharmacy’s PCs, and the ones retired. Name each PC so everyone knows which is which, retire one you no longer use, or report one lost or stolen.',
  'pcs.introAlone': 'This PC, and any that were retired. Give it a name everyone knows it by, such as Front till.',
  'pcs.reading': 'Reading the PCs…',
  'pcs.inUse': 'In use',
  'pcs.retired': 'Retired',
  'pcs.nameAndPrefix': '{name} ({prefix})',
  'pcs.replaceHint':
    'Replacing a PC? Sign in as the Owner on the new PC and choose the one it replaces: it takes that PC’s place and name, with a receipt prefix of its own.',
  'pcs.retiredReplaced': 'Replaced by {by} on {date}',
  'pcs.anotherPc': 'another PC',
  'pcs.retiredLost': 'Reported lost on {date}',
  'pcs.retiredStolen': 'Reported stolen on {date}',
  'pcs.retiredUnused': 'No longer used, since {date}',
  'pcs.dataLoss': 'Sales may be missing',

  'pcs.rename': 'Rename',
  'pcs.renameLabel': 'Rename {name}',
  'pcs.renameTitle': 'Name {name}',
  'pcs.renameBody':
    'The name shows wherever the PC is named, such as Front till or Dispensary. Its receipt numbers still start with {prefix}.',
  'pcs.renameBodyNoPrefix':
    'The name shows wherever the PC is named, such as Front till or Dispensary. Its receipt numbers stay as they are.',
  'pcs.nameLabel': 'Name',
  'pcs.namePlaceholder': 'Front till',
  'pcs.nameHelp': 'Up to {max} characters.',
  'pcs.keepName': 'Keep as it is',
  'pcs.saveName': 'Save name',
  'pcs.naming': 'Saving…',
  'pcs.renamed': '{prefix} is now called {name}, on every PC.',
  'pcs.renamedAlone': '{prefix} is now called {name}.',
  'pcs.nameNeeds': 'Give it a name of 1 to {max} characters, on one line.',
  'pcs.nameGone': 'That PC isn’t in use here any more. Close this and check the list.',
  'pcs.nameOwnersOnly': 'Only an Owner names PCs. Sign in as an Owner first.',
  'pcs.nameNotSaved': 'The name wasn’t saved. Try again.',

  'pcs.report': 'Retire…',
  'pcs.reportLabel': 'Retire {name}…',
  'pcs.reportTitle': 'Retire {name}?',
  'pcs.bodyNone': 'Retiring {name} stops it for good, and the other PCs turn it away. This can’t be undone.',
  'pcs.bodyUnused':
    '{name} keeps working until Corvessa holds every sale it recorded, then it stops for good. If it can’t be reached, it stops after a couple of minutes, and anything it hadn’t sent is noted for you to check. This can’t be undone.',
  'pcs.bodyLost':
    '{name} stops at once, and the other PCs turn it away. Sales it hadn’t sent are recorded as a Data Loss, with what to do about them. This can’t be undone.',
  'pcs.reportReason': 'Why is it being retired?',
  'pcs.unused': 'No longer used',
  'pcs.unusedWhat': 'Its unsent sales are sent first, then it stops.',
  'pcs.lost': 'Lost',
  'pcs.lostWhat': 'It stops at once. Sales it hadn’t sent are recorded as a Data Loss.',
  'pcs.stolen': 'Stolen',
  'pcs.mainPcNote': '{name} is your Main PC. Nothing takes its place: pick a new Main PC in Settings afterwards.',
  'pcs.reportSignIn': 'Sign in as the Owner to confirm. Your password is used for this once and not kept.',
  'pcs.keep': 'Keep it',
  'pcs.retireNone': 'Retire {name}',
  'pcs.retireUnused': 'Retire {name}',
  'pcs.retireLost': 'Report {name} lost',
  'pcs.retireStolen': 'Report {name} stolen',
  'pcs.reporting': 'Retiring…',
  'pcs.offline': 'This PC can’t reach Corvessa just now. Try again once it is online.',
  'pcs.notRecorded':
    'Corvessa has retired {name}, but this PC couldn’t record it just now. Look here again in a few minutes. If {name} is still in use then, check that this PC’s disk isn’t full.',
  'pcs.refused': 'Corvessa didn’t accept that. Check that you’re signed in as an Owner of this pharmacy.',
  'pcs.drainingTitle': '{name} is sending its last sales',
  'pcs.drainingBody':
    'It keeps working until Corvessa holds everything it recorded, then it is retired. You don’t need to wait here.',
  'pcs.dontWait': 'Don’t wait',
  'pcs.drainingDone': 'Done',
  'pcs.reportedUnused': '{name} is retired as no longer used.',
  'pcs.reportedLost': '{name} is retired as lost.',
  'pcs.reportedStolen': '{name} is retired as stolen.',
  'pcs.unusedDraining': '{name} is sending its last sales. It is retired once they’re in, usually within minutes.',

  'pcs.firewall.notAllowed.title': 'This PC can’t reach your other PCs yet',
  'pcs.firewall.notAllowed.what':
    'Windows hasn’t been told to let Corvessa through on your network. Sales still save here and go to the cloud when it’s online.',
  'pcs.firewall.blocked.title': 'Windows is blocking Corvessa on your network',
  'pcs.firewall.blocked.what':
    'Sales still save here and go to the cloud when it’s online. To let this PC reach your other PCs, open Windows Security, then Firewall & network protection, then Allow an app through firewall, and tick Private beside Corvessa.',
  'pcs.firewall.notPrivate.title': 'Windows treats this network as public',
  'pcs.firewall.notPrivate.what':
    'Sales still save here and go to the cloud when it’s online. To let this PC reach your other PCs, open Windows Settings, then Network & internet, choose this network, and set it to Private.',
  'pcs.firewall.allow': 'Allow on this network',
  'pcs.firewall.asking': 'Windows is asking for permission…',
  'pcs.firewall.declined':
    'Windows wasn’t given permission, so nothing changed. Try again when someone who can approve it is here.',
  'pcs.firewall.notAdded': 'Windows didn’t take that. Try again, or ask whoever looks after this PC.',
  'pcs.firewall.allowed': 'This PC can now reach your other PCs on this network.',
} as const satisfies Family<'pcs'>
