import type { CountryPack, FiscalDocument } from '@corvessa/country-pack-ghana'

/** Tells the country's tax system of a sale or a return. The sale doesn't wait for that, and stands whatever comes of it. */
export const runFiscalHook = ({ fiscalHook }: Pick<CountryPack, 'fiscalHook'>, document: FiscalDocument): void => {
  ;(async () => fiscalHook(document))().catch(() => {})
}

export const fiscalLines = (lines: FiscalDocument['lines']): FiscalDocument['lines'] =>
  lines.map(({ stockItemId, packLevel, quantity, lineTotal, tax }) => ({
    stockItemId,
    packLevel,
    quantity,
    lineTotal,
    tax,
  }))
