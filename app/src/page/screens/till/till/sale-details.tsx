import type { ReactNode } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatTime } from '../../../kit/formats/days.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { reasonWithNote } from '../../../words/approvals.ts'
import { lineQuantity, SaleTag, saleMeta, type TillSale } from './sale-words.tsx'

interface SaleDetailsProps {
  sale: TillSale
  onVoid: () => void
}

/** One sale in full, with the button that voids it. */
export const SaleDetails = ({ sale, onVoid }: SaleDetailsProps) => {
  const { lines, total, cash, momo, credit, creditAccountName, returned, voided } = sale
  return (
    <>
      <header className="side-head">
        <h1>{sale.receiptNumber}</h1>
        <SaleTag sale={sale} />
        <p className="help">{saleMeta(sale)}</p>
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long sale scrolls, by keyboard too */}
      <section className="side-body sale-body" tabIndex={0} aria-label={t('tillScreen.lines')}>
        <h2>{t('tillScreen.lines')}</h2>
        <dl className="facts sale-lines">
          {lines.map((line, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a sale never change
            <div key={place}>
              <dt>
                <b>{line.name}</b>
                <span className="help">{lineQuantity(line)}</span>
                {line.priceChanged && <span className="tag">{t('tillScreen.priceChangedTag')}</span>}
              </dt>
              <dd>
                <LocalMoney>{line.lineTotal}</LocalMoney>
              </dd>
            </div>
          ))}
        </dl>
        <dl className="facts sale-money">
          <Paid label={t('tillScreen.total')}>{total}</Paid>
          {(cash > 0 || momo + credit === 0) && <Paid label={t('tillScreen.cash')}>{cash}</Paid>}
          {momo > 0 && <Paid label={t('tillScreen.momo')}>{momo}</Paid>}
          {credit > 0 && (
            <Paid
              label={
                creditAccountName === null
                  ? t('tillScreen.credit')
                  : t('tillScreen.creditTo', { name: creditAccountName })
              }
            >
              {credit}
            </Paid>
          )}
        </dl>
      </section>
      <footer className="side-foot">
        {voided ? (
          <VoidedWords voided={voided} />
        ) : returned > 0 ? (
          <p className="help">{t('error.saleReturned')}</p>
        ) : (
          <>
            <p className="help">{t('tillScreen.voidHint')}</p>
            <button type="button" className="button" onClick={onVoid}>
              {t('tillScreen.void')}
            </button>
          </>
        )}
      </footer>
    </>
  )
}

const Paid = ({ label, children }: { label: ReactNode; children: number }) => (
  <div>
    <dt>{label}</dt>
    <dd>
      <LocalMoney>{children}</LocalMoney>
    </dd>
  </div>
)

const VoidedWords = ({ voided: { at, approval } }: { voided: NonNullable<TillSale['voided']> }) => (
  <div>
    <p>
      {[
        t('tillScreen.voidedWhen', { time: formatTime(at, TIME_ZONE) }),
        reasonWithNote('void', approval.reason, approval.note),
      ].join(t('list.separator'))}
    </p>
    <p className="help">
      {t('tillScreen.voidedBy', {
        asked: approval.requestedByName ?? '',
        approved: approval.approvedByName ?? '',
      })}
    </p>
  </div>
)
