import type { CountryPack, ProductKind } from './country-pack.ts'

export const ghanaProductKinds: readonly ProductKind[] = [
  { key: 'medicine', name: 'Medicine', takesMedicineClass: true },
  { key: 'herbalMedicine', name: 'Herbal medicine', takesMedicineClass: true },
  { key: 'foodSupplement', name: 'Food supplement', takesMedicineClass: false },
  { key: 'medicalDevice', name: 'Medical device', takesMedicineClass: false },
  { key: 'cosmetic', name: 'Cosmetic', takesMedicineClass: false },
  { key: 'householdChemical', name: 'Household chemical', takesMedicineClass: false },
  { key: 'other', name: 'Other product', takesMedicineClass: false },
]

export const ghanaCountryPack: CountryPack = {
  countryCode: 'GH',
  version: '0.2.0',
  currency: {
    code: 'GHS',
    minorUnitsPerMajorUnit: 100,
    notes: [100, 200, 500, 1000, 2000, 5000, 10000, 20000],
  },
  timeZone: 'Africa/Accra',
  phone: { callingCode: '233', trunkPrefix: '0' },
  regions: [
    { key: 'ahafo', name: 'Ahafo' },
    { key: 'ashanti', name: 'Ashanti' },
    { key: 'bono', name: 'Bono' },
    { key: 'bonoEast', name: 'Bono East' },
    { key: 'central', name: 'Central' },
    { key: 'eastern', name: 'Eastern' },
    { key: 'greaterAccra', name: 'Greater Accra' },
    { key: 'northEast', name: 'North East' },
    { key: 'northern', name: 'Northern' },
    { key: 'oti', name: 'Oti' },
    { key: 'savannah', name: 'Savannah' },
    { key: 'upperEast', name: 'Upper East' },
    { key: 'upperWest', name: 'Upper West' },
    { key: 'volta', name: 'Volta' },
    { key: 'western', name: 'Western' },
    { key: 'westernNorth', name: 'Western North' },
  ],
  productKinds: ghanaProductKinds,
  defaultProductKind: 'medicine',
  /** Prescription only, pharmacy only, over the counter. */
  medicineClasses: ['A', 'B', 'C'],
  medicineRules: {
    unconfirmedSellsAs: 'A',
    records: { A: 'dispensing', B: 'signOff', C: 'none' },
  },
  /** The VAT law exempts pharmaceuticals; the rest of a pharmacy's goods are standard-rated. */
  taxCategories: ['exemptPharmaceutical', 'standard'],
  tax: {
    taxed: ['standard'],
    unsetSellsAs: 'standard',
    levies: [
      { code: 'vat', rate: 1500 },
      { code: 'nhil', rate: 250 },
      { code: 'getfund', rate: 250 },
    ],
    /** Tax invoices come from a certified invoicing system outside this program. */
    notTaxInvoice: true,
  },
  starterTiles: [
    '19521f08-9c6c-5629-89e9-b02535939bcc', // Paracetamol 500mg tablet
    'a2df0ad8-6726-5880-801d-a3264af8a21b', // Paracetamol 120mg/5ml syrup
    '8e86d302-05b1-517f-b381-2288699d4cba', // Artemether + Lumefantrine 20/120mg tablet
    'ba3cd7f3-604b-5e38-83c3-89c1d3bc82a0', // Amoxicillin 500mg capsule
    'dd75cc57-dab6-546c-8524-f047e2ba7342', // Ibuprofen 400mg tablet
    '14b2eff2-6574-5466-aedf-bb2440ba5394', // Metronidazole 400mg tablet
    '991eed7e-d5ac-5f0d-b1b2-931ec3da2303', // Cetirizine 10mg tablet
    'b5e8779e-a017-5120-a9a0-22025b6ca825', // Diclofenac sodium 50mg tablet
    '583016ff-9334-5d7b-82ea-34c43f14d371', // Omeprazole 20mg capsule
    'fc5b2b02-9844-5e77-bc8b-7b490c05d77f', // Vitamin C effervescent 1000mg effervescent tablet
    '1c91153f-cb3e-55d3-b86d-a7a3c374817e', // Multivitamin syrup 100ml
    '3693123c-3646-552a-843b-0599410e148f', // Zinc sulphate dispersible 20mg tablet
  ],
  starterProductGroups: [
    { key: 'painFever', name: 'Pain & fever' },
    { key: 'antibiotics', name: 'Antibiotics' },
    { key: 'malaria', name: 'Malaria' },
    { key: 'chronic', name: 'Chronic' },
    { key: 'stomach', name: 'Stomach' },
    { key: 'coughCold', name: 'Cough & cold' },
  ],
  starterRoles: [
    {
      roleId: 'manager',
      name: 'Manager',
      permissions: [
        'sell',
        'sellOnCredit',
        'voidReturnDiscountPayout',
        'receiveStock',
        'approveStockChanges',
        'editStockItems',
        'viewStockAnalytics',
        'viewCostsAndMargins',
        'exportData',
        'receiveAlerts',
        'manageStaff',
      ],
    },
    { roleId: 'counterStaff', name: 'Counter Staff', permissions: ['sell', 'sellOnCredit', 'receiveStock'] },
  ],
  fiscalHook: () => {},
}
