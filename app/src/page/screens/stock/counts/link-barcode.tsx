import { countedUnit } from '@corvessa/domain-core/rules'
import { useId, useRef, useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { ModalDialog } from '../../../kit/inputs/dialogs.tsx'
import { FindBox } from '../../../kit/inputs/find-box.tsx'
import { preventDefaultHandler } from '../../../kit/inputs/focus.ts'
import { KeyCap } from '../../../kit/inputs/key-cap.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { useSending } from '../../../kit/inputs/sending.ts'
import { useRefusedScan } from '../../../kit/keys/use-refused-scan.ts'
import './link-barcode.css'

const { query, execute } = writerClient

const MATCHES = 6
/** Only so many packs can be chosen by a digit key. */
const LEVELS_WITH_KEYS = 9

type Product = RowOf<'searchProducts'>

interface Choice {
  product: Product
  packLevel: string
}

interface LinkBarcodeProps {
  gtin: string
  /** Gets a text that says which pack the barcode now stands for. */
  onLinked: (text: string) => void
  onCancel: () => void
}

/** Links an unknown barcode to the pack of a product that it is printed on. */
export const LinkBarcode = ({ gtin, onLinked, onCancel }: LinkBarcodeProps) => {
  const id = useId()
  const search = useRef<HTMLInputElement>(null)
  const [choice, choose] = useState<Choice | null>(null)
  const { busy, problem, say, send } = useSending({ otherProblem: 'stock.failed' })

  useRefusedScan(() => say(t('link.findPlaceholder')))

  const pickLevel = (packLevel: string | undefined) => {
    if (choice && packLevel !== undefined) choose({ ...choice, packLevel })
  }

  const back = () => {
    if (busy) return
    if (!choice) return onCancel()
    say(null)
    choose(null)
  }

  const link = () => {
    if (!choice) return
    const { product, packLevel } = choice
    send(
      () => execute({ type: 'linkBarcode', gtin, productId: product.productId, packLevel }),
      () => onLinked(t('link.linked', { packLevel, name: nameAndStrength(product) })),
    )
  }

  const onKey = (event: KeyboardEvent) => {
    const { key, target } = event
    if (key === 'Escape') return back()
    if (!choice || busy) return
    if (/^[1-9]$/.test(key)) pickLevel(choice.product.packLevels[Number(key) - 1]?.name)
    else if (key === 'Enter' && !(target instanceof HTMLButtonElement)) link()
    else return
    event.preventDefault()
  }

  return (
    <ModalDialog className="dialog link-barcode" labelledBy={id} initialFocus={search} onKey={onKey}>
      <header className="dialog-head">
        <h2 id={id}>{t('link.title')}</h2>
        <p className="figures">{gtin}</p>
        <p>{t('link.intro')}</p>
      </header>
      <div className="dialog-fields">
        {choice ? (
          <>
            <p className="link-product">
              <b>{nameAndStrength(choice.product)}</b>
              <button
                type="button"
                className="button button-quiet"
                disabled={busy}
                onMouseDown={preventDefaultHandler}
                onClick={back}
              >
                {t('link.otherProduct')}
              </button>
            </p>
            <fieldset className="choice-row">
              <legend>{t('link.packLevel')}</legend>
              {choice.product.packLevels.map(({ name, baseUnits }, place) => (
                <button
                  key={name}
                  type="button"
                  className="button"
                  aria-pressed={name === choice.packLevel}
                  disabled={busy}
                  onMouseDown={preventDefaultHandler}
                  onClick={() => pickLevel(name)}
                >
                  {t('start.packOption', {
                    packLevel: name,
                    baseUnits,
                    baseUnit: countedUnit(choice.product.baseUnit, baseUnits),
                  })}
                  {place < LEVELS_WITH_KEYS && <KeyCap>{String(place + 1)}</KeyCap>}
                </button>
              ))}
            </fieldset>
          </>
        ) : (
          <FindBox<Product>
            box={search}
            label={t('link.find')}
            labelled
            placeholder={t('link.findPlaceholder')}
            autoFocus
            find={text => query({ type: 'searchProducts', text, limit: MATCHES })}
            idOf={product => product.productId}
            onPick={product => {
              const [level] = product.packLevels
              if (level) choose({ product, packLevel: level.name })
            }}
            none={text => t('link.noMatch', { text })}
          >
            {product => (
              <span className="two-lines">
                <b>{nameAndStrength(product)}</b>
                <span className="help">{product.packLevels.map(({ name }) => name).join(t('list.separator'))}</span>
              </span>
            )}
          </FindBox>
        )}
      </div>
      <ErrorLine>{problem}</ErrorLine>
      <footer className="dialog-actions">
        <button type="button" className="button" disabled={busy} onClick={back}>
          {t(choice ? 'link.back' : 'link.cancel')}
          <KeyCap>{t('link.backKey')}</KeyCap>
        </button>
        <button
          // Drawn anew once a pack is chosen. It then gets the focus, so that the next Enter links the barcode.
          key={choice ? 'chosen' : 'none'}
          type="button"
          className="button button-go"
          // biome-ignore lint/a11y/noAutofocus: as above
          autoFocus={choice !== null}
          disabled={!choice || busy}
          onClick={link}
        >
          {busy
            ? t('link.saving')
            : choice
              ? t('link.confirm', { packLevel: choice.packLevel })
              : t('link.confirmIdle')}
          <KeyCap>{t('link.confirmKey')}</KeyCap>
        </button>
      </footer>
    </ModalDialog>
  )
}
