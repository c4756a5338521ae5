/*
 * Lists the set-up steps with their state, and sends the user to the screen where a step is done.
 * One read collects the facts; the progress line and the list both work them out through
 * setupChecklist, so they agree on which steps count. Until there is a value, the place of the
 * list is taken by a reading line or by a failure with a retry button.
 */
import { t } from '../../../../shared/texts/index.ts'
import { HelpLine } from '../../../kit/inputs/help-line.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { tryAgain } from '../../../kit/reads/try-again.ts'
import { type Read, useRead } from '../../../kit/reads/use-read.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { readSetupFacts, type SetupFacts, type SetupItem, setupChecklist, setupItemsLeft } from './setup-checklist.ts'
import { setupItemDefaultText, setupItemStatusText } from './setup-words.ts'
import './setup.css'

/** The steps of the set-up that were left for later, each with a link. */
export const FinishSetupScreen = ({ onGoTo }: ScreenProps) => {
  const read = useRead(() => readSetupFacts())
  // A step without a view calls onGoTo with the screen alone, rather than with an undefined second
  // argument.
  const open = ({ screen, view }: SetupItem) => onGoTo(screen, ...(view ? [view] : []))
  return (
    <section className="side-ground one-side setup-place">
      <header className="place-head">
        <div>
          <h1>{t('setup.fin.title')}</h1>
          <p className="intro">{t('setup.fin.intro')}</p>
        </div>
        {read.value && (
          <p className="setup-progress" role="status">
            {progressText(read.value)}
          </p>
        )}
      </header>
      {read.value ? <Checklist facts={read.value} onOpen={open} /> : <NotRead read={read} />}
      <HelpLine />
    </section>
  )
}

/**
 * The total counts only the steps that apply to this pharmacy. With 6 steps and 2 left, the text
 * gets done 4 and total 6; with none left, it is a plain all-done text.
 */
const progressText = (facts: SetupFacts): string => {
  const total = setupChecklist(facts).length
  const left = setupItemsLeft(facts)
  return left === 0 ? t('setup.fin.allDone') : t('setup.fin.progress', { done: total - left, total })
}

/**
 * Only the state 'reading' shows the waiting line; any other state without a value counts as a
 * failed read. While a retry runs the button is aria-disabled, so it keeps the focus.
 */
const NotRead = ({ read }: { read: Read<SetupFacts> }) =>
  read.state === 'reading' ? (
    <p className="list-reading">{t('setup.fin.reading')}</p>
  ) : (
    <div className="read-failed">
      <ErrorLine>{t('setup.fin.trouble')}</ErrorLine>
      <button type="button" className="button" aria-disabled={read.trying} onClick={tryAgain}>
        {t('setup.fin.retry')}
      </button>
    </div>
  )

/**
 * The check mark or step number is hidden from screen readers, so the text beside the name says
 * whether the step is done.
 */
const Checklist = ({ facts, onOpen }: { facts: SetupFacts; onOpen: (item: SetupItem) => void }) => {
  const items = setupChecklist(facts)
  // The first open step in list order gets the highlighted button. When all are done this is
  // undefined, which equals no item, so every button stays plain.
  const next = items.find(({ done }) => !done)
  return (
    <ol className="list tasks">
      {items.map((item, at) => {
        // The text key is built from the id, so a new step needs its own setup.fin.item text.
        const name = t(`setup.fin.item.${item.id}`)
        return (
          <li key={item.id} className={item.done ? 'is-done' : undefined}>
            <span className="task-mark" aria-hidden="true">
              {item.done ? <Icon name="check" size={16} /> : at + 1}
            </span>
            <div>
              <b>{name}</b> <span className="setup-heard">{t(item.done ? 'setup.fin.done' : 'setup.fin.todo')}</span>
              <p>
                {setupItemStatusText(item, facts)}{' '}
                {!item.done && (
                  <span className="help">{t('setup.fin.default', { text: setupItemDefaultText(item) })}</span>
                )}
              </p>
            </div>
            <button
              type="button"
              className={item === next ? 'button button-go' : 'button'}
              aria-label={t('setup.fin.openFor', { item: name })}
              onClick={() => onOpen(item)}
            >
              {t('setup.fin.open')}
            </button>
          </li>
        )
      })}
    </ol>
  )
}
