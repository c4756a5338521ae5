/**
 * Decides which of the prices that were ever given for a pack stands.
 *
 * Two PCs that were apart may price the same pack. Every price given is kept as an offer, and the same one stands on every PC,
 * in whatever order the offers came:
 * 1. An offer stands as long as the pack holds what it held when it was priced, unless the pack was given up and priced anew
 *    since. A pack that is known only by its price goes when someone chooses the packs to keep, whatever the clocks say.
 * 2. A price given when the product was stocked goes before one set at a sale; of each kind the earliest stands.
 * 3. Other offers that stand at another price are its rivals. The price then waits for review.
 */
import type { Row } from '../../database/table.ts'
import { byCodeUnits, FIRST_CHANGE } from '../../log/position.ts'
import { isWholeNumber } from '../../vocabulary/checks.ts'
import { LEVEL_NAME_MAX, LEVELS_MAX } from '../pack-levels/kept-levels.ts'
import { type AddedLevel, levelsByWord, levelsRead, type PackLevel } from '../pack-levels/pack-levels.ts'
import type { LevelPrice } from '../products.ts'
import { standardWord } from '../words.ts'
import type { packLevelOffers } from './prices.ts'

export type Offer = Row<typeof packLevelOffers>

/** What the entries say of a stock item's packs. The Master Catalogue isn't part of it, since PCs may hold different copies. */
export interface KnownLevels {
  pharmacyId: string
  /** A local product's own levels; null for a product of the catalogue. */
  own: readonly PackLevel[] | null
  kept: readonly PackLevel[]
  /** The position of the kept list. */
  keptAt: string | null
  added: readonly AddedLevel[]
}

export interface PricedLevel extends PackLevel {
  /** The position of the offer that named it. */
  position: string
}

const OFFERS_READ = 200

const byPosition = (a: Offer, b: Offer): number =>
  byCodeUnits(a.entry_position, b.entry_position) || a.idx - b.idx || byCodeUnits(a.pack_level, b.pack_level)

/**
 * Packs that are known only because they were priced with their size. Another pharmacy may add a pack of that name that
 * holds another number: what was priced here is still sold as it was. The same holds when a broken PC adds a product of the
 * pharmacy's own under an id of the Master Catalogue.
 */
export const levelsPriced = (
  { pharmacyId, own, kept, keptAt, added }: KnownLevels,
  offers: readonly Offer[],
): PricedLevel[] => {
  const addedHere = added.filter(level => level.pharmacyId === pharmacyId)
  const sized = offers
    .filter(offer => offer.base_units !== null && isBeside(offer, keptAt))
    .sort((a, b) => byCodeUnits(a.entry_position, b.entry_position) || byCodeUnits(a.pack_level, b.pack_level))
  const inTurn = [1, 0].flatMap(base => sized.filter(offer => offer.base === base).slice(0, OFFERS_READ))
  const known = new Set([...kept, ...(own ?? []), ...addedHere].map(({ name }) => standardWord(name)))
  const addedSizes = new Set(added.map(level => sizeOf(level.name, level.baseUnits)))
  const priced: PricedLevel[] = []
  for (const { pack_level: name, base_units: baseUnits, entry_position: position, pharmacy_id } of inTurn) {
    if (priced.length === LEVELS_MAX) break
    if (pharmacy_id !== pharmacyId || name === '' || name.length > LEVEL_NAME_MAX) continue
    if (!isWholeNumber(baseUnits, 1) || known.has(standardWord(name))) continue
    if (addedSizes.has(sizeOf(name, baseUnits))) continue
    known.add(standardWord(name))
    priced.push({ name, baseUnits, position })
  }
  return priced
}

/**
 * Answers whether the price was given for the packs that are kept now. Also true if nobody has chosen packs since the product
 * was stocked.
 */
const isBeside = ({ base, kept_at, entry_position }: Offer, keptAt: string | null): boolean => {
  if (keptAt === null || keptAt < FIRST_CHANGE) return true
  return base === 0 && (kept_at === null ? entry_position > keptAt : kept_at === keptAt)
}

/**
 * Leaves out a pack's prices from before packs were chosen, if it was priced again since. Only a pack without a price can be
 * priced, so the old price had gone with the old packs. It doesn't come back, even if the pack is kept again.
 */
const sincePacksWereChosen = (offers: Offer[]): Offer[] => {
  const chosenAt = offers.reduce((latest, { kept_at }) => (kept_at !== null && kept_at > latest ? kept_at : latest), '')
  if (chosenAt < FIRST_CHANGE) return offers
  return offers.filter(({ kept_at, entry_position }) => kept_at === chosenAt || entry_position > chosenAt)
}

const sizeOf = (name: string, baseUnits: number): string => `${baseUnits} ${standardWord(name)}`

export interface StandingOffer {
  offer: Offer
  /** Its price, then its rivals' from low to high, joined by "/". */
  state: string
}

/** The standing offer of each level that has one, by the names under which they were priced. */
export const standingOffers = (
  { pharmacyId, own, kept, keptAt, added }: KnownLevels,
  priced: readonly PackLevel[],
  offers: readonly Offer[],
): StandingOffer[] => {
  const levels = levelsByWord(levelsRead({ kept, priced, own: own ?? [], copy: [], added }, pharmacyId))
  const pricedWords = levelsByWord(priced)
  const stands = (offer: Offer): boolean => {
    const { pack_level: name, base, base_units: baseUnits } = offer
    const level = levels.get(standardWord(name))
    if (!level) return base === 1 && isBeside(offer, keptAt)
    if (pricedWords.has(standardWord(name))) return baseUnits === level.baseUnits && isBeside(offer, keptAt)
    return baseUnits === null || baseUnits === level.baseUnits
  }
  const byPack = Map.groupBy([...offers].sort(byPosition).filter(stands), offer => standardWord(offer.pack_level))
  const standing = [...byPack.values()].flatMap(sincePacksWereChosen)
  return [...Map.groupBy(standing, offer => offer.pack_level).values()].map(offers => {
    const offer = offers.find(({ base }) => base === 1) ?? offers[0]!
    const prices = new Set(offers.map(({ price }) => price))
    prices.delete(offer.price)
    return { offer, state: [offer.price, ...[...prices].sort((a, b) => a - b)].join('/') }
  })
}

/**
 * The stock item's price list: first the packs that were priced when it was stocked, in the order of that time, then those
 * priced since. Of two spellings of one pack the first counts.
 */
export const priceList = (standing: readonly StandingOffer[]): LevelPrice[] => {
  const listed = new Map<string, LevelPrice>()
  const offers = standing.map(({ offer }) => offer).sort((a, b) => b.base - a.base || byPosition(a, b))
  for (const { pack_level: packLevel, price } of offers) {
    const word = standardWord(packLevel)
    if (!listed.has(word)) listed.set(word, { packLevel, price })
  }
  return [...listed.values()]
}
