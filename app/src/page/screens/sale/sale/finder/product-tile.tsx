/** A product to press: once for its usual pack, or by the pack that the customer wants. */
import { countedUnit } from '@corvessa/domain-core/rules'
import { useEffect, useRef } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import type { RowOf } from '../../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { LocalMoney } from '../../../../kit/formats/local-money.tsx'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { KeyCap } from '../../../../kit/inputs/key-cap.tsx'
import { ProductTags } from '../../../../words/product-tags.tsx'
import { type Product, priceOf } from '../basket/basket.ts'
import './product-tile.css'

export type Tile = RowOf<'productGroupTiles'>

interface PackOption {
  packLevel: string
  price: number | undefined
}

/** Those with a price first, in the order of the stock item. */
const packOptionsOf = (product: Product): PackOption[] => [
  ...(product.stockItem?.prices ?? []),
  ...product.packLevels.flatMap(({ name }) =>
    priceOf(product, name) === undefined ? [{ packLevel: name, price: undefined }] : [],
  ),
]

interface PickProps {
  product: Product
  /** Null picks the usual pack. */
  onPick: (packLevel: string | null) => void
}

/** A button over all that its place says, which is read on its own: its name says what pressing does. */
const Cover = ({ label, current, onPress }: { label: string; current?: boolean; onPress: () => void }) => (
  <button type="button" className="cover" aria-label={label} aria-current={current} onClick={onPress} />
)

const Price = ({ price }: { price: number | undefined }) =>
  price === undefined ? <b>{t('search.setPrice')}</b> : <LocalMoney>{price}</LocalMoney>

const PackButtons = ({ product, onPick }: PickProps) => {
  const name = nameAndStrength(product)
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see
    <span className="pack-buttons" role="group" aria-label={t('tiles.packLevels', { name })}>
      {packOptionsOf(product).map(({ packLevel, price }) => (
        <span key={packLevel} className="pack">
          <span className="pack-name">{packLevel}</span>
          <Price price={price} />
          <Cover
            label={t(price === undefined ? 'search.startSelling' : 'search.addPack', { packLevel, name })}
            onPress={() => onPick(packLevel)}
          />
        </span>
      ))}
    </span>
  )
}

const StockOnRecord = ({ tile: { product, sellableQuantity, counted } }: { tile: Tile }) => {
  if (!product.stockItem) return <span>{t('search.notStocked')}</span>
  if (!counted) return <span>{t('stock.notYetCounted')}</span>
  if (sellableQuantity === null || sellableQuantity <= 0) {
    return <span className="warning">{t('tiles.noneOnRecord')}</span>
  }
  return (
    <span>
      {t('tiles.inStock', {
        quantity: formatCount(sellableQuantity),
        baseUnit: countedUnit(product.baseUnit, sellableQuantity),
      })}
    </span>
  )
}

interface ProductTileProps extends Omit<PickProps, 'product'> {
  tile: Tile
  pinned: boolean
}

export const ProductTile = ({ tile, pinned, onPick }: ProductTileProps) => {
  const { product, counted, sellableQuantity } = tile
  const name = nameAndStrength(product)
  const options = packOptionsOf(product)
  const [usual] = options
  const said = [
    usual ? t('tiles.addFirst', { name, packLevel: usual.packLevel }) : name,
    pinned && t('tiles.pinned'),
    product.stockItem && !counted && t('stock.notYetCounted'),
    counted && (sellableQuantity ?? 0) <= 0 && t('tiles.noneOnRecord'),
  ]
  return (
    <div className="tile">
      <div className="tile-face">
        <b className="tile-name">{name}</b>
        {pinned && (
          <span className="tile-pin" title={t('tiles.pinned')}>
            <Icon name="pin" size={16} />
          </span>
        )}
        <span className="help tile-facts">
          {product.form && <span>{product.form}</span>}
          <ProductTags product={product} />
        </span>
        <span className="help tile-foot">
          <StockOnRecord tile={tile} />
          {options.length === 1 && usual && (
            <span>
              {usual.packLevel} <Price price={usual.price} />
            </span>
          )}
        </span>
        <Cover label={said.filter(Boolean).join(t('list.separator'))} onPress={() => onPick(null)} />
      </div>
      {options.length > 1 && <PackButtons product={product} onPick={onPick} />}
    </div>
  )
}

interface MatchRowProps extends PickProps {
  marked: boolean
  onMark: () => void
}

export const MatchRow = ({ product, marked, onMark, onPick }: MatchRowProps) => {
  const row = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (marked) row.current?.scrollIntoView({ block: 'nearest' })
  }, [marked])
  const name = nameAndStrength(product)
  const [usual] = packOptionsOf(product)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: pointing marks, and the arrow keys do too
    <div
      className="match"
      data-marked={marked || undefined}
      ref={row}
      // A row that is drawn under a resting pointer was not pointed at.
      onMouseMove={({ movementX, movementY }) => {
        if (!marked && (movementX !== 0 || movementY !== 0)) onMark()
      }}
    >
      <div className="match-face">
        <b>{name}</b>
        <span className="help tile-facts">
          {product.form && <span>{product.form}</span>}
          {!product.stockItem && <span>{t('search.notStocked')}</span>}
          <ProductTags product={product} />
        </span>
        {marked && <KeyCap>{t('tiles.enterKey')}</KeyCap>}
        <Cover
          label={usual ? t('tiles.addFirst', { name, packLevel: usual.packLevel }) : name}
          current={marked}
          onPress={() => onPick(null)}
        />
      </div>
      <PackButtons product={product} onPick={onPick} />
    </div>
  )
}
