import { t } from '../../../../shared/texts/index.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import type { GrowingList } from '../../../kit/lists/growing-list.ts'
import { ListMore } from '../../../kit/lists/list-foot.tsx'
import type { MadeReturn } from '../made-returns-list.tsx'

/** What was returned of this sale before. */
export const EarlierReturns = ({ list }: { list: GrowingList<MadeReturn> }) =>
  list.settled &&
  (list.rows.length > 0 || list.failed) && (
    <section className="earlier-returns">
      <h2>{t('returns.earlier')}</h2>
      <dl className="facts return-lines">
        {list.rows.map(({ returnId, returnNumber, lines, total }) => (
          <div key={returnId}>
            <dt>
              <b>{returnNumber}</b>
              <span className="help">
                {lines
                  .map(({ quantity, name }) => t('returns.lineShort', { quantity: formatCount(quantity), name }))
                  .join(t('list.separator'))}
              </span>
            </dt>
            <dd>
              <LocalMoney>{total}</LocalMoney>
            </dd>
          </div>
        ))}
      </dl>
      <ListMore list={list} />
    </section>
  )
