import { countedUnit, looseUnit } from '@corvessa/domain-core/rules'
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'
import {
  type Candidate,
  chosenCandidate,
  chosenPack,
  countsLoose,
  type ImportChoice,
  type ImportRowView,
  isImportable,
  type RowFault,
} from '../../../../shared/opening-import.ts'
import { t } from '../../../../shared/texts/index.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { ConfirmDrawer } from '../../../kit/inputs/dialogs.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { marks } from '../../../kit/keys/marks.ts'
import { ChipGroup } from '../../../kit/lists/chips.tsx'
import { factsText, faultText, rowName, rowTag, warningText } from './import-words.ts'

interface ImportRowDetailProps {
  row: ImportRowView
  /** The import is over, and nothing can be chosen any more. */
  done: boolean
  busy: boolean
  problem: string | null
  onChoose: (choice: ImportChoice) => void
}

/** One row of the workbook: what was read, and the product that it stands for. */
export const ImportRowDetail = ({ row, done, busy, problem, onChoose }: ImportRowDetailProps) => {
  const { match } = row
  const tag = rowTag(row, done)
  const fault = faultText(row)
  const warning = warningText(row)
  return (
    <section
      className="side-body"
      aria-label={t('import.rowTitle', { row: formatCount(row.row) })}
      // Without any button in it, it takes the focus itself, so that it can be scrolled by keyboard.
      tabIndex={done || !isImportable(row) ? 0 : undefined}
      {...marks({ decidesRows: true })}
    >
      <header className="import-row-head">
        <p>
          <span className="help">{t('import.rowTitle', { row: formatCount(row.row) })}</span>
          <span className={`tag ${tag.look}`}>{tag.text}</span>
        </p>
        <h1>{rowName(row)}</h1>
        {match.read && <p className="help">{factsText(match.read)}</p>}
      </header>
      <section className="part import-choosing">
        {fault && (
          <p className="import-fault">
            <Icon name="alert" size={16} />
            {fault}
          </p>
        )}
        {warning && <p className="warning">{warning}</p>}
        {isImportable(row) && <ProductChoice {...{ row, done, busy, onChoose }} />}
        {row.fault && <p className="warning">{faultHint(row, row.fault)}</p>}
        {problem && <ErrorLine>{problem}</ErrorLine>}
      </section>
    </section>
  )
}

const faultHint = (row: ImportRowView, fault: RowFault): string => {
  const isLoose = fault === 'needsPrice' && countsLoose(row)
  return isLoose ? t('import.faultHint.loose', { unit: chosenPack(row) ?? '' }) : t(`import.faultHint.${fault}`)
}

type ProductChoiceProps = Pick<ImportRowDetailProps, 'row' | 'done' | 'busy' | 'onChoose'>

const ProductChoice = ({ row, done, busy, onChoose }: ProductChoiceProps) => {
  const { match, choice, repeats } = row
  const { candidates, existingLocal, read } = match
  const [asking, ask] = useState(false)
  const chosen = chosenCandidate(row)
  const local = candidates.find(({ productId }) => productId === existingLocal)
  const localName = local ? nameAndStrength(local) : (read?.name ?? row.cells.name ?? '')
  // A button that is disabled while it works would lose the focus.
  const shared = { type: 'button', className: 'row', 'aria-disabled': busy } as const
  // "Leave this row out" gets the focus first for a total or a repeated row, or when the likeliest product was counted already.
  const isNone = candidates[0]?.counted || match.problem === 'isTotal' || repeats !== null

  return (
    <>
      <h2>{questionText(match)}</h2>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see */}
      <div className="list import-choices" role="group" aria-label={t('import.whichProduct')} onKeyDown={toNextChoice}>
        {candidates.map(candidate => (
          <button
            key={candidate.productId}
            {...shared}
            aria-pressed={candidate === chosen}
            disabled={done || candidate.counted}
            // Choosing the same product again would forget the pack that was picked for it.
            onClick={() => candidate !== chosen && onChoose(productChoice(candidate))}
          >
            <span className="two-lines">
              <b>{[nameAndStrength(candidate), candidate.form].filter(Boolean).join(' ')}</b>
              <span className="help">{candidateLine(candidate, match.by, done)}</span>
            </span>
            {candidate === chosen && <Icon name="check" />}
            <i className="import-sureness" style={{ width: `${candidate.confidence}%` }} />
          </button>
        ))}
        <button
          {...shared}
          aria-pressed={choice?.kind === 'new'}
          disabled={done}
          onClick={() => (existingLocal ? ask(true) : onChoose({ kind: 'new' }))}
        >
          <span className="two-lines">
            <b>{t(existingLocal ? 'import.choice.another' : 'import.choice.new')}</b>
            <span className="help">
              {existingLocal ? t('import.choice.anotherHint', { name: localName }) : t('import.choice.newHint')}
            </span>
          </span>
          {choice?.kind === 'new' && <Icon name="check" />}
        </button>
        <button
          {...shared}
          aria-pressed={choice?.kind === 'skip'}
          disabled={done}
          data-likeliest={isNone || undefined}
          onClick={() => onChoose({ kind: 'skip' })}
        >
          <b>{t('import.choice.skip')}</b>
          {choice?.kind === 'skip' && <Icon name="check" />}
        </button>
      </div>
      {chosen && (
        <PackChoice
          key={chosen.productId}
          candidate={chosen}
          pack={chosenPack(row)}
          disabled={done}
          onPick={packLevel => onChoose({ ...productChoice(chosen), packLevel })}
        />
      )}
      {asking && (
        <ConfirmDrawer
          tone="proceed"
          title={t('import.another.title', { name: localName })}
          body={t('import.another.body', { name: localName })}
          confirmLabel={t('import.another.confirm')}
          cancelLabel={t('import.another.keep')}
          onConfirm={() => {
            ask(false)
            onChoose({ kind: 'new', another: true })
          }}
          onCancel={() => ask(false)}
        />
      )}
    </>
  )
}

/** The arrows lead from choice to choice here, as they do in any list. */
const toNextChoice = (event: KeyboardEvent<HTMLElement>) => {
  if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return
  event.preventDefault()
  const choices = [...event.currentTarget.querySelectorAll<HTMLElement>(':scope > :enabled')]
  const at = choices.findIndex(choice => choice.matches(':focus'))
  choices[at + (event.key === 'ArrowDown' ? 1 : -1)]?.focus()
}

const questionText = ({ by, candidates }: ImportRowView['match']): string => {
  if (by === 'barcode') return t('import.foundByBarcode')
  return t(candidates.length > 0 ? 'import.whichProduct' : 'import.noMatch')
}

const productChoice = ({ productId, packLevel }: Candidate) => ({
  kind: 'product' as const,
  productId,
  ...(packLevel !== null && { packLevel }),
})

const candidateLine = (
  { confidence, source, counted, stocked }: Candidate,
  by: ImportRowView['match']['by'],
  done: boolean,
): string =>
  [
    by === 'barcode' ? t('import.byBarcode') : t('import.sure', { percent: confidence }),
    source === 'local' && t('import.ourProduct'),
    // Not after the import, which has changed it.
    !done && t(counted ? 'import.countedAlready' : stocked ? 'import.stocked' : 'import.notStocked'),
  ]
    .filter(Boolean)
    .join(t('list.separator'))

interface PackChoiceProps {
  candidate: Candidate
  pack: string | null
  disabled: boolean
  onPick: (packLevel: string) => void
}

/** Asks which pack was counted. It gets the focus when a product was chosen whose pack isn't known. */
const PackChoice = ({ candidate, pack, disabled, onPick }: PackChoiceProps) => {
  const { packLevels, baseUnit } = candidate
  const loose = looseUnit(candidate)
  const place = useRef<HTMLDivElement>(null)
  const [missing] = useState(pack === null)
  useLayoutEffect(() => {
    const pressed = document.activeElement?.closest('.import-choices')
    if (missing && pressed && place.current?.parentElement?.contains(pressed)) {
      place.current.querySelector('button')?.focus()
    }
  }, [missing])
  return (
    <div ref={place} className="import-packs">
      <h2>{t('import.whichPack')}</h2>
      <ChipGroup
        label={t('import.whichPack')}
        value={pack ?? ''}
        values={[...packLevels.map(({ name }) => name), ...(loose === null ? [] : [loose])]}
        labelOf={name => {
          const units = packLevels.find(level => level.name === name)?.baseUnits ?? 1
          return t('import.packOf', { pack: name, units: formatCount(units), unit: countedUnit(baseUnit, units) })
        }}
        disabled={disabled}
        onChange={onPick}
      />
    </div>
  )
}
