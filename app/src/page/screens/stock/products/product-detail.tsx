/*
 * Draws the side panel of one product: its facts, then the parts in which the pharmacy changes its
 * settings. `ProductDetail` hands the shared props to the parts, and each part passes a command
 * and its success text to `onChange`. The part's name ties a change to its notice, so `onChange`
 * and `saidAt` must be given the same string. Without the permission to edit, controls are
 * disabled and a line says why.
 */
import { countedUnit, REORDER_LEVEL_MAX, REORDER_LEVEL_MIN } from '@corvessa/domain-core/rules'
import type { ReactNode } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { type AnswerOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { kindOfProduct } from '../../../kit/formats/country.ts'
import { labelOf, nameAndStrength } from '../../../kit/formats/labels.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { LockedLine } from '../../../kit/inputs/notice.tsx'
import { NumberSetting } from '../../../kit/inputs/number-setting.tsx'
import { DeedNotice } from '../../../kit/reads/deed-notice.tsx'
import { BEST_SELLER_DAYS, tilesNextText } from '../../../words/tiles.ts'
import { type Product, TILE_PLACEMENT_ICONS, TILE_PLACEMENTS } from './product.ts'
import { ProductGroupsPart } from './product-groups-part.tsx'
import type { ProductPartProps } from './product-part.ts'
import { RegulatoryPart } from './regulatory-part.tsx'

/**
 * `tiles` is kept apart from the shared props, since only the tile part needs it.
 */
interface ProductDetailProps extends ProductPartProps {
  /** The tiles of the sale screen; null until they are read, or when they couldn't be. */
  tiles: AnswerOf<'tiles'> | null
}

/** One product, and the pharmacy's settings for it. */
export const ProductDetail = ({ tiles, ...part }: ProductDetailProps) => {
  // `part` is handed on whole, so a new shared prop reaches the parts without a change here. The
  // reorder part is drawn only with a stock item, because its command needs that item's id.
  const { product } = part
  return (
    <>
      <header className="side-head">
        <h1 className="whole-line">{nameAndStrength(product)}</h1>
      </header>
      {/* Without any field to change, it takes the focus itself, so that it can be scrolled by keyboard. */}
      <section className="side-body" tabIndex={part.canEdit ? undefined : 0} aria-label={nameAndStrength(product)}>
        <ProductFacts product={product} />
        <TilePart {...part} tiles={tiles} />
        <ProductGroupsPart productId={product.productId} canEdit={part.canEdit} />
        {product.stockItem && <ReorderPart {...part} stockItemId={product.stockItem.stockItemId} />}
        <RegulatoryPart {...part} />
      </section>
    </>
  )
}

const ProductFacts = ({ product }: { product: Product }) => {
  // A product without a `stockItem` is one that the pharmacy doesn't stock, and this is shown as a
  // fact, not left out. `form` has no such wording, so its line disappears when it is empty. Pack
  // levels are joined into one line, each with its count in base units, such as a strip of 10
  // tablets.
  const { source, stockItem, form, packLevels, baseUnit } = product
  return (
    <section className="part">
      <dl className="facts in-twos">
        <Fact name={t('products.source')}>{t(`products.source.${source}`)}</Fact>
        <Fact name={t('products.kind')}>{labelOf('productKind', kindOfProduct(product).key)}</Fact>
        <Fact name={t('products.stocked')}>{t(stockItem ? 'products.stocked.yes' : 'products.stocked.no')}</Fact>
        {form && <Fact name={t('products.form')}>{form}</Fact>}
        <Fact name={t('products.packLevels')} wide>
          {packLevels
            .map(({ name, baseUnits }) =>
              t('products.packLevel', { packLevel: name, baseUnits, baseUnit: countedUnit(baseUnit, baseUnits) }),
            )
            .join(t('list.separator'))}
        </Fact>
      </dl>
    </section>
  )
}

/**
 * A name and its value, which have to stand inside a `dl`. `wide` is for values too long for half
 * the width, such as the joined pack levels.
 */
const Fact = ({ name, wide = false, children }: { name: string; wide?: boolean; children: ReactNode }) => (
  <div className={wide ? 'wide' : undefined}>
    <dt>{name}</dt>
    <dd>{children}</dd>
  </div>
)

/**
 * Chooses where the product stands among the tiles of the sale screen. The pressed button comes
 * from `product.tile`, not from state of its own, so it moves only when the changed product is
 * handed in again. The line about the next tiles is left out while `tiles` is null.
 */
const TilePart = ({ product, canEdit, busy, tiles, onChange, saidAt }: ProductDetailProps) => {
  const { productId, tile } = product
  return (
    <section className="part">
      <h2>{t('products.tile')}</h2>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see */}
      <div className="switch" role="group" aria-label={t('products.tile.label')}>
        {TILE_PLACEMENTS.map(placement => {
          // Null for 'auto', whose button then has words only.
          const icon = TILE_PLACEMENT_ICONS[placement]
          return (
            <button
              key={placement}
              type="button"
              className="button"
              aria-pressed={placement === tile}
              aria-disabled={busy}
              disabled={!canEdit}
              onClick={() => {
                // The button of the placement in force can still be pressed, but sends nothing and
                // gives no message.
                if (placement === tile) return
                // Only wrapped here, not yet sent: `onChange` runs it inside the deed, which can
                // then catch a failure.
                const place = () => writerClient.execute({ type: 'setTilePlacement', productId, placement })
                // The answer is dropped on purpose, as the notice below tells how it went. It
                // finds this deed by the word 'tile'.
                void onChange('tile', place, t('products.tile.saved'))
              }}
            >
              {icon && <Icon name={icon} size={16} />}
              {t(`products.tile.${placement}`)}
            </button>
          )
        })}
      </div>
      {canEdit ? (
        <p className="help">
          {tile === 'auto' ? t('products.tile.autoNote', { days: BEST_SELLER_DAYS }) : t(`products.tile.${tile}Note`)}
        </p>
      ) : (
        <LockedLine>{t('products.tile.noPermission')}</LockedLine>
      )}
      {tiles && (
        <p className="noted">
          <Icon name="calendar" size={16} />
          {tilesNextText(tiles)}
        </p>
      )}
      <DeedNotice {...saidAt('tile')} />
    </section>
  )
}

/**
 * The stock item's id is a prop of its own, because `product.stockItem` may be null and the caller
 * has already checked it.
 */
const ReorderPart = ({
  product,
  canEdit,
  onChange,
  saidAt,
  stockItemId,
}: ProductPartProps & { stockItemId: string }) => {
  // Saves a level, or clears it with null. The test is for null itself, so a level of 0 would
  // count as saved, not as cleared. The promise is returned, so that `NumberSetting` can learn
  // whether the save worked.
  const set = (reorderLevel: number | null) =>
    onChange(
      'reorder',
      () => writerClient.execute({ type: 'setReorderLevel', stockItemId, reorderLevel }),
      t(reorderLevel === null ? 'products.reorder.cleared' : 'products.reorder.saved'),
    )
  return (
    <section className="part">
      <h2>{t('products.reorder')}</h2>
      <NumberSetting
        label={t('products.reorder.label')}
        unit={t('products.reorder.unit', { baseUnit: product.baseUnit })}
        help={t('products.reorder.help')}
        value={product.reorderLevel}
        min={REORDER_LEVEL_MIN}
        max={REORDER_LEVEL_MAX}
        disabled={!canEdit}
        onSave={set}
        onClear={() => set(null)}
      />
      <DeedNotice {...saidAt('reorder')} />
      {!canEdit && <LockedLine>{t('products.reorder.noPermission')}</LockedLine>}
    </section>
  )
}
