import type { Deeds } from '../../../kit/reads/use-deeds.ts'
import type { Product } from './product.ts'

/** The props of the parts of a product's details that save by themselves. */
export interface ProductPartProps {
  product: Product
  canEdit: boolean
  /** Something is being saved. */
  busy: boolean
  /** Saves a change. Answers whether that worked, once the screen shows it. */
  onChange: (part: string, work: () => Promise<unknown>, done: string) => Promise<boolean>
  /** The props of a part's `DeedNotice`. */
  saidAt: (part: string) => { deeds: Deeds; at: string }
}
