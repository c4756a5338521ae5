import type { Deed } from '../deed.ts'
import { countDeeds } from './counts.ts'
import { creditDeeds } from './credit.ts'
import { medicineDeeds } from './medicines.ts'
import { oversightDeeds } from './oversight.ts'
import { paymentDeeds } from './payments.ts'
import { peopleDeeds } from './people.ts'
import { productDeeds } from './products.ts'
import { returnDeeds } from './returns.ts'
import { saleScreenDeeds } from './sale-screen.ts'
import { stockDeeds } from './stock.ts'
import { supplierDeeds } from './suppliers.ts'
import { tillDeeds } from './tills.ts'
import { tradingDeeds } from './trading.ts'

/** Everything that can be done at a PC so far. */
export const allDeeds: readonly Deed[] = [
  ...peopleDeeds,
  ...productDeeds,
  ...saleScreenDeeds,
  ...supplierDeeds,
  ...stockDeeds,
  ...countDeeds,
  ...tillDeeds,
  ...medicineDeeds,
  ...tradingDeeds,
  ...returnDeeds,
  ...creditDeeds,
  ...paymentDeeds,
  ...oversightDeeds,
]
