import { type Columns, integer, orNull, text } from '../database/table.ts'

/** What a product is, whether it comes from the Master Catalogue or from the pharmacy itself. */
export const productColumns = {
  id: text,
  name: text,
  strength: orNull(text),
  form: orNull(text),
  base_unit: text,
  /** JSON list of `{name, baseUnits}`, in its given order. */
  pack_levels: text,
  medicine_class: orNull(text),
  controlled: integer,
  precursor: integer,
  tax_category: orNull(text),
  /** Null is the country pack's usual kind. */
  kind: orNull(text),
} satisfies Columns
