/**
 * The opening count is what a pharmacy already had of a stock item when it began to use the system.
 */
import { bigint, index, integer, table, text } from '../database/table.ts'

/** The first by position stands for its stock item. */
export const openingCounts = table(
  'opening_counts',
  { entry_id: text, stock_item_id: text, position: text, at: bigint },
  ['entry_id'],
  { indexes: [index('opening_counts_stock_item', ['stock_item_id', 'position'])] },
)

/** The rows of a workbook that were taken in, so that the same workbook can be given again without counting twice. */
export const openingImportRows = table(
  'opening_import_rows',
  {
    /** The workbook's name; empty when none was given. */
    file: text,
    row: integer,
    entry_id: text,
    stock_item_id: text,
  },
  ['file', 'row', 'entry_id'],
)
