/** The page holds the same country pack as the writer, so a day or an amount is the same on both sides. */
import { ghanaCountryPack } from '@corvessa/country-pack-ghana'

export const CURRENCY = ghanaCountryPack.currency
export const TIME_ZONE = ghanaCountryPack.timeZone
