/*
 * Builds made-up medicine catalogues from a seeded source of choices, splits one into signed
 * parts, and puts it into a PC. Each product draws its choices from the given Chance, so the same
 * seed and count give the same products. Publishing hashes each part's JSON text and signs a
 * manifest that lists the hashes. Taking hands those same texts to the core one by one, then asks
 * it to load them under that manifest.
 */
import type { CatalogueProduct, MasterCatalogueCopy } from '@corvessa/country-pack-ghana'
import type { Core } from '@corvessa/domain-core'
import { type CatalogueManifest, catalogueManifestText } from '@corvessa/sync'
import { type Chance, chanceOf } from './chance.ts'
import type { CloudKey } from './cloud-key.ts'
import { sha256 } from './pharmacy-pc.ts'

const STEMS = [
  ...['Amoxi', 'Ampi', 'Azithro', 'Benda', 'Bromo', 'Cefu', 'Cipro', 'Clotri', 'Diclo', 'Doxy', 'Ery', 'Flucona'],
  ...['Gliben', 'Hydro', 'Ibu', 'Keto', 'Levo', 'Losar', 'Metro', 'Metfor', 'Nife', 'Ome', 'Para', 'Panto', 'Predni'],
  ...['Pheno', 'Quina', 'Rani', 'Salbu', 'Sulpha', 'Tetra', 'Trama', 'Vita', 'Warfa', 'Xylo', 'Zin'],
]
const ENDINGS = ['cillin', 'mycin', 'zole', 'pril', 'dipine', 'xacin', 'cetamol', 'profen', 'statin', 'mide', 'vir']
const MAKERS = ['Ayrton', 'Danadams', 'Denk', 'Ernest', 'Kina', 'Letap', 'Pharmanova', 'Phyto-Riker', 'Tobinco', '']
const FORMS = [
  { form: 'tablet', unit: 'tablet', strengths: ['5mg', '10mg', '20mg', '100mg', '250mg', '500mg'], sizes: [10, 100] },
  { form: 'capsule', unit: 'capsule', strengths: ['20mg', '100mg', '250mg', '500mg'], sizes: [10, 30] },
  { form: 'syrup', unit: 'bottle', strengths: ['120mg/5ml', '250mg/5ml', '100ml'], sizes: [1] },
  { form: 'cream', unit: 'tube', strengths: ['1%', '0.5%'], sizes: [1] },
]

/** The GTIN of a made-up pack, with its check digit. */
export const gtinOf = (pack: number): string => {
  const digits = `603${String(pack).padStart(9, '0')}`
  // The weights run 1, 3, 1, 3 from the left over the twelve digits. For pack 1 the digits are
  // 603000000001, the sum is 6 + 3 + 3 = 12, and the check digit is 8, which gives 6030000000018.
  const sum = [...digits].reduce((total, digit, place) => total + Number(digit) * (place % 2 === 0 ? 1 : 3), 0)
  // The outer remainder turns 10 into 0 when the sum is already a multiple of ten, so one digit is
  // added and not two.
  return `${digits}${(10 - (sum % 10)) % 10}`
}

/** A Master Catalogue copy as large as wanted, whose names begin and repeat as those of a country's medicines do. */
export const makeCatalogue = (count: number, chance: Chance, serial = 1): MasterCatalogueCopy => ({
  version: `made-up ${serial}`,
  serial,
  products: Array.from({ length: count }, (_, at) => makeProduct(at, chance)),
})

/** A copy as the cloud publishes it: in parts, under a manifest that it signed. */
export const publishCatalogue = (cloud: CloudKey, serial: number) => {
  const { version, products } = makeCatalogue(6, chanceOf(serial), serial)
  // Two products go into each part. They are turned to text once, because the hashes in the
  // manifest hold only for these exact texts.
  const texts = [0, 2, 4].map(first => JSON.stringify(products.slice(first, first + 2)))
  const unsigned = { country: 'GH', serial, version, parts: texts.map(sha256.hash), t: serial, kid: cloud.kid }
  const manifest: CatalogueManifest = { ...unsigned, sig: cloud.signed(catalogueManifestText(unsigned)) }
  return { manifest, texts }
}

/** Gives one PC the copy, before any other has it. */
export const takeCatalogue = async (
  { core: { catalogueCopies } }: { core: Pick<Core, 'catalogueCopies'> },
  { manifest, texts }: ReturnType<typeof publishCatalogue>,
): Promise<void> => {
  const { serial, version } = manifest
  for (const [index, text] of texts.entries()) await catalogueCopies.keepPart(serial, index, text)
  const copy = { serial, version, parts: texts.length, manifest: JSON.stringify(manifest) }
  if (!(await catalogueCopies.load(copy))) throw new Error('The copy was not loaded')
}

const makeProduct = (at: number, chance: Chance): CatalogueProduct => {
  const { form, unit, strengths, sizes } = chance.pick(FORMS)
  // The place in `sizes` names the pack: a tablet gets a strip of 10 and a box of 100. A third
  // size would get no name.
  const packLevels = sizes.map((baseUnits, place) => ({
    name: sizes.length === 1 ? unit : ['strip', 'box'][place]!,
    baseUnits,
  }))
  // The draws happen in the order of these properties, so moving or adding one changes what a seed
  // gives. Two pack numbers are set aside for a product, used or not: the one at 3 has 6 and 7, so
  // its barcodes don't meet those of its neighbours.
  return {
    productId: chance.id(),
    name: `${chance.pick(STEMS)}${chance.pick(ENDINGS)} ${chance.pick(MAKERS)}`.trim(),
    strength: chance.pick(strengths),
    form,
    baseUnit: unit,
    packLevels,
    medicineClass: chance.pick(['A', 'B', 'C']),
    controlled: false,
    precursor: false,
    taxCategory: 'exemptPharmaceutical',
    ...(chance.below(4) === 0 && { starterGroup: 'antibiotics' }),
    barcodes: packLevels.map(({ name }, place) => ({ gtin: gtinOf(at * 2 + place), packLevel: name })),
  }
}
