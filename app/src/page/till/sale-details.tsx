import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../shared/texts/index.ts'
import { formatCount } from '../formats/days.ts'
import { LocalMoney } from '../formats/local-money.tsx'
import { SaleTag, saleMeta, type TillSale } from './sale-words.tsx'

/** What was sold, and how it was paid. */
export const SaleDetails = ({ sale }: { sale: TillSale }) => (
  <>
    <header className="sale-head">
      <h1>{sale.receiptNumber}</h1>
      <SaleTag sale={sale} />
      <p className="help">{saleMeta(sale)}</p>
    </header>
    <div className="side-body">
      <h2>{t('tillScreen.lines')}</h2>
      <dl className="facts">
        {sale.lines.map((line, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a sale never change
          <div key={place}>
            <dt>
              <b>{line.name}</b>
              {t('tillScreen.lineQuantity', {
                quantity: formatCount(line.quantity),
                packLevel: countedUnit(line.packLevel, line.quantity),
              })}
              {line.priceChanged && <span className="tag">{t('tillScreen.priceChangedTag')}</span>}
            </dt>
            <dd>
              <LocalMoney>{line.lineTotal}</LocalMoney>
            </dd>
          </div>
        ))}
      </dl>
    </div>
  </>
)
