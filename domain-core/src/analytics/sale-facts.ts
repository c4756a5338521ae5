/**
 * What each sold and returned line brought in and what it had cost: the ground of every figure about sales.
 * A cost rate is per base unit, a million times as large, so that it stays a whole number; null is a cost not known.
 */
import { bigint, index, integer, orNull, table, text } from '../database/table.ts'

/** A voided sale keeps its lines, marked with the void that stands. */
export const factSaleLines = table(
  'fact_sale_lines',
  {
    sale_id: text,
    line: integer,
    entry_id: text,
    position: text,
    pharmacy_id: text,
    device_id: text,
    till_session_id: orNull(text),
    staff_member_id: orNull(text),
    /** Who approved its price change. */
    approved_by: orNull(text),
    pharmacist_id: orNull(text),
    completed_at: bigint,
    stock_item_id: text,
    batch_id: orNull(text),
    medicine_class: orNull(text),
    pack_level: text,
    quantity: bigint,
    base_units: bigint,
    list_price: bigint,
    unit_price: bigint,
    line_total: bigint,
    discount: bigint,
    cost_rate: orNull(bigint),
    cost_total: orNull(bigint),
    void_id: orNull(text),
    voided_at: orNull(bigint),
    /** "scan", "typed" or "tapped". */
    entered: orNull(text),
  },
  ['sale_id', 'line'],
  {
    indexes: [
      index('fact_sale_lines_item_position', ['stock_item_id', 'position']),
      index('fact_sale_lines_pharmacy_time', ['pharmacy_id', 'completed_at']),
      index('fact_sale_lines_item_time', ['stock_item_id', 'completed_at', 'base_units', 'voided_at']),
      index('fact_sale_lines_voided', ['pharmacy_id', 'voided_at'], 'voided_at is not null'),
      index('fact_sale_lines_entry', ['entry_id', 'line']),
    ],
  },
)

export const factReturnLines = table(
  'fact_return_lines',
  {
    return_id: text,
    line: integer,
    entry_id: text,
    /** The part of the stock movement that put it back; null when it did not go back. */
    part: orNull(integer),
    position: text,
    pharmacy_id: text,
    device_id: text,
    staff_member_id: text,
    approved_by: text,
    returned_at: bigint,
    /** Sale and line are null for a return whose sale was not known. */
    sale_id: orNull(text),
    sale_line: orNull(integer),
    stock_item_id: text,
    batch_id: orNull(text),
    pack_level: text,
    quantity: bigint,
    base_units: bigint,
    unit_price: bigint,
    line_total: bigint,
    restock: integer,
    cost_rate: orNull(bigint),
    /** The cost that came back into stock with it. */
    cost_back: orNull(bigint),
  },
  ['return_id', 'line'],
  {
    indexes: [
      index('fact_return_lines_item_position', ['stock_item_id', 'position']),
      index('fact_return_lines_pharmacy_time', ['pharmacy_id', 'returned_at']),
      index('fact_return_lines_sale', ['sale_id', 'returned_at']),
    ],
  },
)
