import type { Family } from './family.ts'

export const hardware = {
  'hardware.title': 'Set up your printer and drawer',
  'hardware.intro':
    'This PC’s receipt printer, cash drawer and barcode scanner, in four steps. You can come back to any of them; until a printer is set up, the drawer won’t open and no receipt prints.',
  'hardware.reading': 'Reading this PC’s setup…',
  'hardware.printer': 'Receipt printer',
  'hardware.printerNone': 'Not set up',
  'hardware.printerAt': 'Network printer {address}',
  'hardware.printerKind': 'Where the printer is',
  'hardware.onThisPc': 'Plugged into this PC',
  'hardware.onNetwork': 'On the network',
  'hardware.driver': 'Print through the printer’s driver',
  'hardware.driverHelp':
    'Only if receipts come out wrong or blank otherwise. Printing through the driver is slower, and the cash drawer can’t open this way.',
  'hardware.printerList': 'Printers',
  'hardware.printerSearch': 'Find a printer',
  'hardware.printerSearchPlaceholder': 'Printer name',
  'hardware.printerFilter': 'Show',
  'hardware.printerFilter.receipt': 'Receipt printers',
  'hardware.printerFilter.all': 'All printers',
  'hardware.printerFilter.usb': 'USB',
  'hardware.printerFilter.network': 'Shared or network',
  'hardware.printerSort.likely': 'Receipt printers first',
  'hardware.printerSort.name': 'By name',
  'hardware.noPrinters':
    'Windows has no printers yet. Install the printer’s driver (from its CD or the seller’s download), then come back.',
  'hardware.defaultPrinter': 'Windows default',
  'hardware.looksLikeReceipt': 'Receipt printer',
  'hardware.address': 'Printer’s address',
  'hardware.addressPlaceholder': '192.168.1.50',
  'hardware.port': 'Port',
  'hardware.useNetwork': 'Use this printer',
  'hardware.networkHelp':
    'The address is on the printer’s self-test slip (hold the feed button while switching it on). Ask for it to be fixed on the router, so it doesn’t change. The port is 9100 unless the printer says otherwise.',
  'hardware.paper': 'Paper and a test print',
  'hardware.testPrinted': 'Test printed',
  'hardware.paperState': '{paper} paper',
  'hardware.paperWidth': 'Paper width',
  'hardware.paperHelp':
    '80mm is the wide roll most counters use; 58mm is the narrow one. The test receipt shows here as it should print.',
  'hardware.testPrint': 'Print a test receipt',
  'hardware.printing': 'Printing…',
  'hardware.testCheck':
    'Sent. Check the numbered line fills the paper from edge to edge and the Corvessa logo at the foot is sharp. If the line wraps, pick 58mm.',
  'hardware.outcome.notSetUp': 'Pick the printer first (step 1).',
  'hardware.testPreview': 'The test receipt, as it should print',
  'hardware.drawer': 'Cash drawer',
  'hardware.noDrawer': 'No drawer',
  'hardware.drawerWorks': 'Opens on pin {pin}',
  'hardware.drawerPin': 'Pin {pin}, not tested',
  'hardware.drawerHelp':
    'The drawer plugs into the printer’s drawer port (the phone-style socket), and opens on every cash Sale, even when no receipt prints.',
  'hardware.drawerPinLabel': 'The drawer’s pin',
  'hardware.pin': 'Pin {pin}',
  'hardware.noDrawerChoice': 'No drawer',
  'hardware.drawerViaDriver': 'The drawer can’t open while the printer prints through its driver (step 1).',
  'hardware.openDrawer': 'Open the drawer',
  'hardware.didItOpen': 'Did the drawer open?',
  'hardware.yesOpened': 'Yes, it opened',
  'hardware.noShut': 'No',
  'hardware.drawerDone': 'The drawer opens on pin {pin}. Every cash Sale opens it.',
  'hardware.tryPin5': 'Some drawers are wired to pin 5. Try it:',
  'hardware.tryPin5Button': 'Try pin 5',
  'hardware.drawerCable':
    'It didn’t open on either pin. Check the drawer’s cable is in the printer’s drawer port (not the network port), the drawer isn’t locked with its key, and that it is a 24 V drawer like the printer.',
  'hardware.scanner': 'Barcode scanner',
  'hardware.scannerWorks': 'Works',
  'hardware.scannerUnchecked': 'Not checked',
  'hardware.scannerHelp':
    'A scanner types the barcode like a keyboard, then presses Enter. Leave it and Windows both on US or UK English.',
  'hardware.checkScanner': 'Check the scanner',
  'hardware.scanAnyPack': 'Scan any pack now',
  'hardware.scanPlaceholder': 'Waiting for a scan…',
  'hardware.scan.ok': 'The scanner works: it read {text} and pressed Enter.',
  'hardware.scan.notPack':
    'That ({text}) isn’t a medicine pack’s barcode. Scan the barcode on a pack, the one with 13 digits under it.',
  'hardware.scan.noEnter':
    'The scanner read {text} but didn’t press Enter after it, so the counter can’t tell the scan has finished. Fix it once: in the scanner’s quick-start guide, find the barcode called “Add Enter key” (or “Enter suffix”, “CR suffix”), scan it, then scan a pack here again. On a Zebra scanner it is “Add Enter Key (Carriage Return/Line Feed)”.',
  'hardware.scan.tab':
    'The scanner read {text} but pressed Tab after it instead of Enter. In its quick-start guide, scan the “Enter suffix” (or “Add Enter key”) barcode, which replaces the Tab, then scan a pack here again.',
} as const satisfies Family<'hardware'>
