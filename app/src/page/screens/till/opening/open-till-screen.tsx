import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { errorCodeOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { isBarcode } from '../../../kit/formats/barcode.ts'
import { CURRENCY } from '../../../kit/formats/country.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { parseMoney } from '../../../kit/formats/money.ts'
import { DrawerOutcomeLine, type DrawerProblem, openDrawerForCash } from '../../../kit/hardware/cash-drawer.tsx'
import { AmountEntry } from '../../../kit/inputs/amount-entry.tsx'
import { preventDefaultHandler } from '../../../kit/inputs/focus.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { KeyCap } from '../../../kit/inputs/key-cap.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { refuseForm } from '../../../kit/inputs/sending.ts'
import { useForm } from '../../../kit/inputs/use-form.ts'
import { useWindowKeys } from '../../../kit/keys/use-window-keys.ts'
import { useRead } from '../../../kit/reads/use-read.ts'
import { TillPlace, tillMoment } from './till-place.tsx'

const { execute, query } = writerClient

/** How long the screen waits for the printer to open the drawer. The till is open by then, so nobody has to wait longer. */
const DRAWER_WAITED_FOR_MS = 2000

interface OpenTillScreenProps {
  /** Reads the till again. */
  onOpened: () => Promise<unknown>
}

/** Stands in the sale's place until this PC's till is open. */
export const OpenTillScreen = ({ onOpened }: OpenTillScreenProps) => {
  const lastClose = useRead(() => query({ type: 'lastTillClose' }))
  const last = lastClose.value
  const [drawer, setDrawer] = useState<DrawerProblem | 'opening' | null>(null)
  const form = useForm({ float: '' }, { scanned: () => (drawer ? null : t('till.scannedIntoFloat')) })
  const { busy, problem } = form

  const openTill = async (): Promise<typeof drawer> => {
    const { float } = form.typed
    if (isBarcode(float)) {
      form.change({ float: '' })
      return refuseForm(t('till.scannedIntoFloat'), 'float')
    }
    const openingFloat = parseMoney(float, CURRENCY) ?? refuseForm(t('till.floatNeeded'), 'float')
    try {
      const { tillSessionId } = await execute({ type: 'openTillSession', openingFloat })
      const opening = openDrawerForCash({ kind: 'float', tillSessionId })
      const late = new Promise<'opening'>(resolve => setTimeout(resolve, DRAWER_WAITED_FOR_MS, 'opening'))
      const opened = await Promise.race([opening, late])
      if (opened === 'opening')
        void opening.then(then => (typeof then === 'object' && then ? setDrawer(then) : onOpened()))
      if (opened === 'opening' || (typeof opened === 'object' && opened)) return opened
    } catch (error) {
      // The till was open already: somebody left this screen too early, or it could not be read.
      if (errorCodeOf(error) !== 'tillSessionAlreadyOpen') throw error
      await query({ type: 'tillSession' }) // if it still can't be read, this says why
    }
    await onOpened()
    return null
  }

  const open = () => {
    if (drawer) void onOpened()
    else form.send(openTill, setDrawer)
  }

  useWindowKeys(event => {
    if (event.key !== 'Enter' || event.ctrlKey || event.altKey || event.metaKey) return
    if (event.target instanceof Element && event.target.closest('button')) return
    event.preventDefault()
    open()
  })

  return (
    <TillPlace
      title={t('till.openTitle')}
      intro={t('till.openIntro')}
      facts={
        last && [
          { label: t('till.lastClosed'), value: tillMoment(last.closedAt) },
          { label: t('till.lastClosedBy'), value: last.closedByName },
          { label: t('till.lastCounted'), value: <LocalMoney>{last.countedCash}</LocalMoney> },
        ]
      }
      note={
        lastClose.state === 'read' &&
        !last && (
          <p className="till-first">
            <Icon name="cash" />
            {t('till.firstTime')}
          </p>
        )
      }
      foot={
        drawer ? (
          <>
            {drawer === 'opening' ? <p role="status">{t('drawer.opening')}</p> : <DrawerOutcomeLine problem={drawer} />}
            {/* biome-ignore lint/a11y/noAutofocus: the till is open, and nothing else is left to do here */}
            <button type="button" className="button button-go" autoFocus onClick={() => void onOpened()}>
              {t('drawer.continue')}
              <KeyCap>Enter</KeyCap>
            </button>
          </>
        ) : (
          <button
            type="button"
            className="button button-go"
            disabled={busy}
            onMouseDown={preventDefaultHandler}
            onClick={open}
          >
            {busy ? t('till.opening') : t('till.open')}
            <KeyCap>Enter</KeyCap>
          </button>
        )
      }
    >
      <AmountEntry
        label={t('till.float')}
        placeholder={t('till.floatPlaceholder')}
        autoFocus
        {...form.box('float')}
        readOnly={busy || drawer !== null}
      >
        <div className="till-word">
          {problem ? <ErrorLine>{problem}</ErrorLine> : <p className="help">{t('till.floatHelp')}</p>}
        </div>
      </AmountEntry>
      <p className="key-hint">
        <Icon name="keyboard" />
        {t('till.openKeys')}
      </p>
    </TillPlace>
  )
}
