import { buyerNameOf, isBlank, tinOf } from '@corvessa/domain-core/rules'
import { type ChangeEvent, useId, useRef, useState } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { FormDrawer } from '../../../../kit/inputs/dialogs.tsx'
import { useRefusedScan } from '../../../../kit/keys/use-refused-scan.ts'
import type { Buyer } from '../sale-state.ts'

interface BuyerDetailsProps {
  buyer: Buyer | null
  /** Null takes them off the receipt. */
  onBuyer: (buyer: Buyer | null) => void
  onBack: () => void
}

/** Whom the receipt names, for a business that buys at the counter. */
export const BuyerDetails = ({ buyer, onBuyer, onBack }: BuyerDetailsProps) => {
  const id = useId()
  const nameBox = useRef<HTMLInputElement>(null)
  const [name, setName] = useState(buyer?.name ?? '')
  const [tin, setTin] = useState(buyer?.tin ?? '')
  const [tried, setTried] = useState(false)
  const [scannedInto, setScannedInto] = useState<string | null>(null)
  const named = buyerNameOf(name)
  const numbered = isBlank(tin) ? null : tinOf(tin)
  const nameWrong = tried && named === null
  const tinWrong = !isBlank(tin) && numbered === null

  useRefusedScan(() => setScannedInto(document.activeElement?.id ?? null))
  const take = (setText: (text: string) => void) => (event: ChangeEvent<HTMLInputElement>) => {
    setText(event.target.value)
    setScannedInto(null)
  }

  const save = () => {
    setTried(true)
    if (named === null) nameBox.current?.focus()
    else if (!tinWrong) onBuyer({ name: named, tin: numbered })
  }

  return (
    <FormDrawer
      id={id}
      title={t('buyer.title')}
      intro={t('buyer.intro')}
      error={null}
      busy={false}
      confirmLabel={t('buyer.save')}
      cancelLabel={t('buyer.back')}
      initialFocus={nameBox}
      onConfirm={save}
      onCancel={onBack}
      onBackdropClick={onBack}
    >
      <div className="labelled">
        <label htmlFor={`${id}-name`}>{t('buyer.name')}</label>
        <input
          ref={nameBox}
          id={`${id}-name`}
          className="field"
          autoComplete="off"
          spellCheck={false}
          maxLength={100}
          aria-invalid={nameWrong}
          aria-describedby={`${id}-name-help`}
          value={name}
          onChange={take(setName)}
        />
        <BoxHelp box={`${id}-name`} scannedInto={scannedInto} problem={nameWrong && t('buyer.nameProblem')}>
          {t('buyer.nameHelp')}
        </BoxHelp>
      </div>
      <div className="labelled">
        <label htmlFor={`${id}-tin`}>
          {t('buyer.tin')} <span className="help">{t('buyer.optional')}</span>
        </label>
        <input
          id={`${id}-tin`}
          className="field"
          autoComplete="off"
          spellCheck={false}
          maxLength={30}
          aria-invalid={tinWrong}
          aria-describedby={`${id}-tin-help`}
          value={tin}
          onChange={take(setTin)}
        />
        <BoxHelp box={`${id}-tin`} scannedInto={scannedInto} problem={tinWrong && t('buyer.tinProblem')}>
          {t('buyer.tinHelp')}
        </BoxHelp>
      </div>
      {buyer && (
        <button type="button" className="button button-quiet buyer-remove" onClick={() => onBuyer(null)}>
          {t('buyer.remove')}
        </button>
      )}
    </FormDrawer>
  )
}

interface BoxHelpProps {
  /** Its id. */
  box: string
  /** The box that a scan was just kept out of. */
  scannedInto: string | null
  problem: string | false
  children: string
}

const BoxHelp = ({ box, scannedInto, problem, children }: BoxHelpProps) => {
  const wrong = scannedInto === box ? t('rx.scanned') : problem
  return (
    <span
      id={`${box}-help`}
      role={wrong ? 'alert' : undefined}
      className={wrong ? 'help box-help help-wrong' : 'help box-help'}
    >
      {wrong || children}
    </span>
  )
}
