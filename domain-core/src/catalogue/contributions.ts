/**
 * What pharmacies add to the catalogue for each other: products, barcodes, pack levels, classes.
 */
import { bigint, table, text } from '../database/table.ts'

/** The business's contributions as the cloud sent them, to be applied again after every rebuild. */
export const contributionPages = table(
  'contribution_pages',
  {
    /** How many contributions came before the page. */
    after_seq: bigint,
    last_seq: bigint,
    business_id: text,
    text,
  },
  ['after_seq'],
)
