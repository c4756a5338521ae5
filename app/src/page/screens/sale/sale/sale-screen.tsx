import type { ScreenProps } from '../../screen-props.ts'
import { setLinePriceChange } from './basket/basket.ts'
import { BasketPanel } from './basket/basket-panel.tsx'
import { PriceAtSale } from './basket/price-at-sale.tsx'
import { PriceChangeDrawer } from './basket/price-change.tsx'
import { DonePanel } from './done-panel.tsx'
import { FinderPanel } from './finder/finder-panel.tsx'
import type { KeptSale } from './sale-state.ts'
import { SaleStep } from './sale-step.tsx'
import { useSelling } from './use-selling.ts'

interface SaleScreenProps extends ScreenProps {
  kept: KeptSale
  paymentLayout: 'drawer' | 'inline'
  requirePharmacistForClassA: boolean
  onSold: () => void
}

/** Finding products, the basket, and the steps that make a sale of it. */
export const SaleScreen = (props: SaleScreenProps) => {
  const { session, kept, paymentLayout, onGoTo } = props
  const selling = useSelling(kept, props)
  const { sale, finder, tiles, search, edit, choosing, choose, repricing, takeQuantity, leaveDone } = selling
  const { stage, basket } = sale
  const inline = paymentLayout === 'inline'
  const step = (inline || stage.kind === 'paying') && <SaleStep sale={sale} layout={paymentLayout} />
  const done = stage.kind === 'done' && (
    <DonePanel done={stage} servedBy={session.name} onPrint={sale.printReceipt} onLeave={leaveDone} />
  )

  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only minds where the focus is */}
      <div className="sides sale" inert={!inline && stage.kind === 'done'} onMouseDown={selling.pressed}>
        <FinderPanel
          {...{ sale, finder, tiles, search, onGoTo }}
          onPickGroup={selling.pickGroup}
          onGroups={() => stage.kind === 'done' && leaveDone()}
        />
        <BasketPanel
          {...{ sale, edit, choosing }}
          typing={edit !== null || finder.input.kind !== 'blank'}
          onEdit={next => {
            sale.toBasket()
            choose(null)
            selling.setEdit(next)
          }}
          onEdited={() => takeQuantity()}
          onPay={selling.pay}
          onChoose={choose}
          onChangePrice={selling.changePrice}
          done={inline && done ? done : null}
          payment={inline ? step : null}
        />
      </div>
      {!inline && step}
      {!inline && done && (
        // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/noStaticElementInteractions: any key leaves it too
        <div className="done-place" onClick={event => event.target === event.currentTarget && leaveDone()}>
          {done}
        </div>
      )}
      {finder.toPrice && (
        <PriceAtSale
          pack={finder.toPrice}
          onPack={packLevel => finder.setToPrice(pack => pack && { ...pack, packLevel })}
          onPriced={pack => {
            finder.setToPrice(null)
            sale.add(pack)
            tiles.refresh()
          }}
          onCancel={() => {
            finder.setToPrice(null)
            tiles.refresh() // after a refusal, another PC has priced it
          }}
        />
      )}
      {repricing !== null && (
        <PriceChangeDrawer
          basket={basket}
          startOn={repricing}
          session={session}
          onChange={(key, change) => {
            sale.change(now => ({ basket: setLinePriceChange(now.basket, key, change) }))
            selling.setRepricing(null)
          }}
          onCancel={() => selling.setRepricing(null)}
        />
      )}
    </>
  )
}
