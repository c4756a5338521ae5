import type { CountryPack, FiscalDocument } from '@corvessa/country-pack-ghana'

/** What the country is told of a sale or a return. It stands, whatever becomes of its fiscal record, and waits for none. */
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
