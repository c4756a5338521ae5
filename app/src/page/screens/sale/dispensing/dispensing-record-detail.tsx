/*
 * Draws one dispensing record in three parts: a head with the receipt number, time and seller, a
 * scrolling body, and a foot with a fixed note. The whole record comes in as a prop, so nothing is
 * read or changed here. Its medicines go one by one through DispensedLine, while factsOf turns the
 * rest into pairs of label and value, which the body draws in the order they are given.
 */
import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import {
  type DispensingRecord,
  dispensingWhenText,
  pharmacistNamed,
  pharmacistText,
  prescriberText,
} from '../../../words/dispensing.ts'

/**
 * Text keys by the value of `authorisedBy`. A new value needs its entry here; a record without one
 * gets 'dispensing.byNone' in factsOf.
 */
const AUTHORISED = { pin: 'dispensing.byPin', onDuty: 'dispensing.byOnDuty' } as const

/** One dispensing record in full. */
export const DispensingRecordDetail = ({ record }: { record: DispensingRecord }) => (
  <>
    <header className="side-head">
      <h1>{record.receiptNumber}</h1>
      {record.voided && <span className="tag tag-bad">{t('dispensing.voidedTag')}</span>}
      <p className="help whole-line">
        {[dispensingWhenText(record.at), record.staffName && t('dispensing.soldBy', { name: record.staffName })]
          .filter(Boolean)
          .join(t('list.separator'))}
      </p>
    </header>
    {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long record scrolls, by keyboard too */}
    <section className="side-body" tabIndex={0} aria-label={record.receiptNumber}>
      <ul className="dispensed">
        {record.lines.map(line => (
          <DispensedLine key={line.line} line={line} />
        ))}
      </ul>
      <dl className="facts">
        {factsOf(record).map(([label, value]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
    </section>
    <footer className="side-foot">
      <p className="key-hint">
        <Icon name="lock" size={16} />
        {t('dispensing.appendOnly')}
      </p>
    </footer>
  </>
)

/**
 * The class tag is drawn in either case: a medicine without a class is marked as unconfirmed
 * instead of going without a tag. The tag for a controlled medicine comes on top of it, so a line
 * has one tag or two.
 */
const DispensedLine = ({ line }: { line: DispensingRecord['lines'][number] }) => {
  const { quantity, packLevel, medicineClass, controlled } = line
  return (
    <li>
      <b>{nameAndStrength(line)}</b>
      <span className="help">
        {t('rx.lineQuantity', { quantity: formatCount(quantity), packLevel: countedUnit(packLevel, quantity) })}
      </span>
      <span className="tags">
        <span className="tag">{medicineClass ? t('tag.class', { medicineClass }) : t('tag.unconfirmed')}</span>
        {controlled && <span className="tag tag-warn">{t('tag.controlled')}</span>}
      </span>
    </li>
  )
}

/**
 * The detail uses each label as the React key of its row, so no two labels may have the same text.
 * Only the row of the prescription reference can be left out, when the reference is null or empty:
 * a record with one gives six rows, a record without one gives five. The other rows stay and say
 * in words that something is absent.
 */
const factsOf = (record: DispensingRecord): [label: string, value: string][] => {
  const { patientName, prescriptionReference, superintendent, authorisedBy } = record
  return [
    [t('dispensing.patient'), patientName ?? t('dispensing.noPatient')],
    [t('dispensing.prescriber'), prescriberText(record)],
    ...(prescriptionReference ? [[t('dispensing.reference'), prescriptionReference] as [string, string]] : []),
    [t('dispensing.pharmacist'), pharmacistText(record)],
    [
      t('dispensing.superintendentRow'),
      superintendent ? pharmacistNamed(superintendent) : t('dispensing.noSuperintendentRow'),
    ],
    [t('dispensing.how'), t(authorisedBy ? AUTHORISED[authorisedBy] : 'dispensing.byNone')],
  ]
}
