import { t } from '../../../../../shared/texts/index.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { KeyCap } from '../../../../kit/inputs/key-cap.tsx'
import { marks } from '../../../../kit/keys/marks.ts'
import type { ScreenProps } from '../../../screen-props.ts'
import { CountBoxes } from '../../count-boxes.tsx'
import { countBoxesOf, partsText } from '../../counted-packs.ts'
import { ScanProblem } from '../../scan-problem.tsx'
import type { Counting } from './use-counting.ts'

interface CountEntryCardProps extends Pick<ScreenProps, 'session' | 'onGoTo'> {
  counting: Counting
  /** Something has been counted already. */
  started: boolean
  onLink: () => void
}

/** The boxes for the stock item that was scanned or found; otherwise what was counted last, and what to do next. */
export const CountEntryCard = ({ counting, started, onLink, ...screen }: CountEntryCardProps) => {
  const { entry, notice, recording, offered } = counting
  const said =
    notice?.tone === 'done' ? (
      <p className="said" role="status">
        <Icon name="check" />
        {notice.text}
      </p>
    ) : (
      notice?.tone === 'problem' && (
        <ScanProblem {...screen} clash={notice.clash} onLink={offered ? onLink : undefined}>
          {notice.text}
        </ScanProblem>
      )
    )

  if (!entry) {
    return (
      <div className="card counting-card">
        {said}
        <div className="empty-place">
          <span className="badge-round">
            <Icon name="barcode" size={24} />
          </span>
          <p>{t(started ? 'counting.next' : 'counting.sheetEmpty')}</p>
        </div>
      </div>
    )
  }

  const { item, before } = entry
  return (
    <div className="card counting-card" {...marks({ scansGoOn: true })}>
      {said}
      <header>
        <div>
          <p className="help">{t('counting.entryTitle')}</p>
          <h1>{nameAndStrength(item)}</h1>
        </div>
        <button type="button" className="button" onClick={counting.close}>
          {t('counting.cancel')}
        </button>
      </header>
      {before && <p className="warning">{t('counting.alreadyCounted', { parts: partsText(before, item.baseUnit) })}</p>}
      <CountBoxes
        key={entry.pickNo}
        name={nameAndStrength(item)}
        units={countBoxesOf(item)}
        baseUnit={item.baseUnit}
        draft={entry.draft}
        invalid={entry.invalid}
        problem={notice?.tone === 'wrongCount' ? notice.text : null}
        firstBox={counting.firstBox}
        autoFocus
        focusUnit={entry.unit}
        onChange={counting.type}
        onSubmit={counting.record}
        onCancel={counting.close}
      >
        <button
          ref={counting.recordButton}
          type="button"
          className="button button-go"
          aria-busy={recording}
          disabled={recording}
          onClick={counting.record}
        >
          {t('counting.record')}
          <KeyCap>{t('counting.recordKey')}</KeyCap>
        </button>
      </CountBoxes>
    </div>
  )
}
