/*
 * Shows the products as a searchable list that grows, beside the details of the picked one. Filter
 * and sort feed the query, `usePicked` holds the product shown, and one set of deeds serves the
 * saves of every part. A save runs its command, reads the product again and puts it into list and
 * details. Adding a local product goes through a drawer, and ends with the new product shown.
 */
import { PRODUCT_FILTERS, PRODUCT_SORTS } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { AddLocalProductDrawer } from '../../../dialogs/products/add-local-product.tsx'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { KeyCap } from '../../../kit/inputs/key-cap.tsx'
import { useWindowKeys } from '../../../kit/keys/use-window-keys.ts'
import { FilterChips, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePicked } from '../../../kit/lists/picked.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { useDeeds } from '../../../kit/reads/use-deeds.ts'
import { useRead } from '../../../kit/reads/use-read.ts'
import { ProductTags } from '../../../words/product-tags.tsx'
import type { ScreenProps } from '../../screen-props.ts'
import { CatalogueDecisions } from './catalogue-decisions.tsx'
import { type Product, readProduct, TILE_PLACEMENT_ICONS } from './product.ts'
import { ProductDetail } from './product-detail.tsx'
import './products.css'

const PRODUCTS_PAGE = 40

/** All products that the pharmacy can sell. */
export const ProductsScreen = ({ session, counts, onGoTo }: ScreenProps) => {
  // The one permission behind adding, the catalogue's decisions and the fields in the details.
  // Others can still search and read.
  const canEdit = session.permissions.includes('editStockItems')
  // `narrows` and `keeps` are told apart because a filter can leave products out, while a sort
  // only changes their order.
  const filter = useListFilter('products', { narrows: { filter: PRODUCT_FILTERS }, keeps: { sort: PRODUCT_SORTS } })
  const list = useGrowingList(
    filter.asked,
    question => writerClient.query({ type: 'products', ...question }),
    product => product.productId,
    PRODUCTS_PAGE,
  )
  // Nothing is picked on opening, so the side shows its hint until somebody picks. `readOne` lets
  // it read a product by itself, without the list.
  const { shown, picked, pick, show, renew } = usePicked(list, { readOne: readProduct, noneAtFirst: true })
  const deeds = useDeeds(list, { otherProblem: 'products.saveFailed', focus: 'stays' })
  // Read apart from the products, so the details don't wait for it: they get null until it is
  // there.
  const tiles = useRead(() => writerClient.query({ type: 'tiles' }))

  const [adding, add] = useState(false)
  // Alt+N does the same as the button. Without the permission the listener is inactive, just as
  // the button is missing.
  useWindowKeys(
    event => {
      if (!event.altKey || event.key.toLowerCase() !== 'n') return
      event.preventDefault()
      add(true)
    },
    { active: canEdit },
  )

  // Closes the drawer, then brings in the new product. It is read by its id, since the refreshed
  // list may not contain it under the current search or filter.
  const showAdded = (productId: string) => {
    add(false)
    list.refresh()
    // A failed read is passed over: the product has been added by then, and only its details don't
    // open.
    readProduct(productId).then(show, () => {})
    // Otherwise another Enter would open the drawer again.
    queueMicrotask(deeds.toSearch)
  }

  /** Saves a change. Answers whether that worked, once the screen shows it. */
  const change = (productId: string, part: string, work: () => Promise<unknown>, done: string): Promise<boolean> =>
    deeds.save(async () => {
      // The command comes first, so that the read below gets the changed product. If it fails,
      // nothing is read or renewed, and the deed reports the problem.
      await work()
      // The list may no longer have the product.
      const changed = await readProduct(productId).catch(() => null)
      // If the product couldn't be read again, the save still counts as done, and the old values
      // stay until the next read. Product id and part together mark the place of the message, so
      // `saidAt` below must build the same string. With the id in it, a message about one product
      // can't appear under another.
      if (changed) renew(changed)
      return done
    }, `${productId} ${part}`)

  return (
    <div className="sides" ref={deeds.placeRef}>
      <section className="side-ground products">
        <header className="place-head">
          <div>
            <h1>{t('products.title')}</h1>
            <p className="intro">{t('products.intro')}</p>
          </div>
          {canEdit && (
            <button type="button" className="button" onClick={() => add(true)}>
              <Icon name="plus" />
              {t('products.addLocal')}
              <KeyCap>{t('products.addLocalKey')}</KeyCap>
            </button>
          )}
        </header>
        {canEdit && <CatalogueDecisions counts={counts} onGoTo={onGoTo} />}
        <ListToolbar
          label={t('products.title')}
          filter={filter}
          searchLabel={t('products.find')}
          searchPlaceholder={t('products.findPlaceholder')}
          autoFocus
          order={<FilterSort filter={filter} of="sort" words="products.sort" />}
        >
          <FilterChips filter={filter} of="filter" label="products.filter" />
        </ListToolbar>
        <List
          label={t('products.title')}
          className="products-list"
          list={list}
          filter={filter}
          empty={{ icon: 'grid', text: t('products.none') }}
          picked={picked}
          onPick={id => {
            // Clears the last message before another product is shown, so that it doesn't outlast
            // the product it was about.
            deeds.forget()
            pick(id)
          }}
        >
          {product => (
            <>
              <b>{nameAndStrength(product)}</b>
              <span className="products-tags">
                <ProductTags product={product} />
              </span>
              <TileTag tile={product.tile} />
            </>
          )}
        </List>
      </section>
      <aside className="side-paper">
        {shown ? (
          <ProductDetail
            key={shown.productId}
            product={shown}
            canEdit={canEdit}
            tiles={tiles.value}
            busy={deeds.busy}
            onChange={(part, work, done) => change(shown.productId, part, work, done)}
            saidAt={part => ({ deeds, at: `${shown.productId} ${part}` })}
          />
        ) : (
          <p className="empty-place">{t('products.pick')}</p>
        )}
      </aside>
      {adding && <AddLocalProductDrawer onDone={showAdded} onCancel={() => add(false)} />}
    </div>
  )
}

/**
 * The outer span is there for 'auto' too, only empty, so each row has the same children. The check
 * also rules out the null icon, which `Icon` couldn't draw.
 */
const TileTag = ({ tile }: Pick<Product, 'tile'>) => (
  <span className="products-tile">
    {tile !== 'auto' && (
      <>
        <Icon name={TILE_PLACEMENT_ICONS[tile]} size={16} />
        {t(`products.tile.tag.${tile}`)}
      </>
    )}
  </span>
)
