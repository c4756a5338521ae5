import type { RefObject } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { formatCount } from '../../../../kit/formats/days.ts'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { KeyCap } from '../../../../kit/inputs/key-cap.tsx'
import { marks } from '../../../../kit/keys/marks.ts'
import { ListMore } from '../../../../kit/lists/list-foot.tsx'
import { groupCountText } from '../../../../words/product-groups.ts'
import { tilesTitle } from '../../../../words/tiles.ts'
import { mayOpenScreen, type ScreenId } from '../../../navigation.ts'
import type { ScreenProps } from '../../../screen-props.ts'
import { SizeClashAction } from '../../../size-clash.tsx'
import type { Sale } from '../sale-state.ts'
import { GroupPills } from './group-pills.tsx'
import { MatchRow, ProductTile } from './product-tile.tsx'
import { isAllDigits, quantityOf } from './search-text.ts'
import type { Finder } from './use-finder.ts'
import type { Tiles } from './use-tiles.ts'
import './finder-panel.css'

interface FinderPanelProps {
  sale: Sale
  finder: Finder
  tiles: Tiles
  search: RefObject<HTMLInputElement | null>
  onPickGroup: (groupId: string | null) => void
  /** The menu with the rest of the groups opens. */
  onGroups: () => void
  onGoTo: (screen: ScreenId) => void
}

/** What there is to pick from. */
export const FinderPanel = ({ sale, finder, tiles, search, onPickGroup, onGroups, onGoTo }: FinderPanelProps) => {
  const { input, matches, landed } = finder
  const searching = input.kind === 'search' && (matches.length > 0 || !isAllDigits(input.text))
  const elsewhere = (['dispensing', 'receipts', 'returns'] as const).filter(id => mayOpenScreen(id, sale.session))

  return (
    <section className="side-ground finder" aria-label={t('search.label')}>
      <div className="find">
        <div className="search">
          <Icon name={input.kind === 'scan' ? 'barcode' : 'search'} />
          <input
            ref={search}
            className="field"
            aria-label={t('search.label')}
            placeholder={t('search.placeholder')}
            autoComplete="off"
            spellCheck={false}
            {...marks({ takesScans: true, steps: 'sale' })}
            value={finder.text}
            onChange={event => finder.type(event.target.value)}
          />
        </div>
        {elsewhere.map(screen => (
          <button
            key={screen}
            type="button"
            className="button"
            title={t(`nav.${screen}ActionHint`)}
            onClick={() => onGoTo(screen)}
          >
            {t(`nav.${screen}Action`)}
          </button>
        ))}
      </div>
      <GroupPills tiles={tiles} onPick={onPickGroup} onMenu={onGroups} active={sale.stage.kind !== 'paying'} />
      <FinderStatus finder={finder} tiles={tiles} searching={searching} session={sale.session} onGoTo={onGoTo} />
      {searching ? (
        <div className="matches" aria-busy={!landed} {...marks({ covers: true })}>
          {matches.map((product, place) => (
            <MatchRow
              key={product.productId}
              product={product}
              marked={place === finder.marked}
              onMark={() => finder.mark(place)}
              onPick={packLevel => finder.pick(product, packLevel, quantityOf(input, product), 'typed')}
            />
          ))}
        </div>
      ) : (
        <TileGrid finder={finder} tiles={tiles} />
      )}
    </section>
  )
}

interface FinderStatusProps extends Pick<ScreenProps, 'session' | 'onGoTo'> {
  finder: Finder
  tiles: Tiles
  searching: boolean
}

/** One line, whatever there is to say: nothing below it moves. */
const FinderStatus = ({ finder, tiles, searching, session, onGoTo }: FinderStatusProps) => {
  const { input, notice, clash, noted, landed, failed, matches, asked } = finder
  if (notice) {
    return (
      <div className="finder-status">
        <div className="finder-notice" role="alert">
          <Icon name="alert" />
          <p>{notice}</p>
          {clash && <SizeClashAction className="note-asked" clash={clash} session={session} onGoTo={onGoTo} />}
        </div>
      </div>
    )
  }
  if (noted) {
    return (
      <p className="finder-status" role="status">
        <Icon name="check" />
        {noted}
      </p>
    )
  }
  if (input.kind === 'scan') {
    return (
      <p className="finder-status" role="status">
        {t('search.scanHint', { gtin: input.gtin })}
      </p>
    )
  }
  if (!searching || input.kind !== 'search') return <TilesTitle tiles={tiles} />
  const quantity = quantityOf(input, matches[finder.marked])
  const hint = quantity > 1 ? t('search.hintQuantity', { quantity: formatCount(quantity) }) : t('search.hint')
  return (
    <div className="finder-status">
      {matches.length > 0 && <p className="help">{hint}</p>}
      {landed && matches.length === 0 && (
        <p className="cut" role="status">
          {failed ? t('read.failed') : t('search.noMatches', { text: input.text })}
        </p>
      )}
      {asked && (
        <button type="button" className="button button-quiet note-asked" onClick={finder.noteAsked}>
          {asked.count > 1 ? t('asked.buttonCount', { count: formatCount(asked.count) }) : t('asked.button')}
          <KeyCap>{t('asked.keys')}</KeyCap>
        </button>
      )}
    </div>
  )
}

const TilesTitle = ({ tiles: { group, ofGroup, best } }: { tiles: Tiles }) => {
  if (group) {
    const { total } = ofGroup
    return (
      <div className="finder-status">
        <h2>{group.name}</h2>
        <p className="help">{groupCountText(total)}</p>
        <p className="help finder-keys">{t('groups.keys')}</p>
      </div>
    )
  }
  return (
    <div className="finder-status">
      <h2>{tilesTitle(best)}</h2>
    </div>
  )
}

const TileGrid = ({ finder, tiles: { group, ofGroup, best } }: Pick<FinderStatusProps, 'finder' | 'tiles'>) => {
  const shown = group ? ofGroup.rows : (best?.tiles ?? [])
  const nothing = group ? ofGroup.settled && !ofGroup.failed : best !== null
  if (shown.length === 0 && nothing) {
    return <p className="empty-place">{group ? t('groups.empty', { name: group.name }) : t('tiles.none')}</p>
  }
  return (
    <div className="tiles-place">
      <div className="tiles">
        {shown.map(tile => (
          <ProductTile
            key={tile.product.productId}
            tile={tile}
            pinned={'source' in tile && tile.source === 'pinned'}
            onPick={packLevel => finder.tap(tile.product, packLevel)}
          />
        ))}
      </div>
      {group && (ofGroup.hasMore || ofGroup.failed) && <ListMore list={ofGroup} />}
    </div>
  )
}
