import {
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { t } from '../../../shared/texts/index.ts'
import { marks } from '../keys/marks.ts'
import { useHoldUntilReady, useKeyHold } from '../keys/use-key-hold.ts'
import { useMatches } from '../reads/use-matches.ts'
import { preventDefaultHandler } from './focus.ts'
import { Icon, type IconName } from './icon.tsx'
import { intoSight } from './into-sight.ts'
import { KeyCap } from './key-cap.tsx'
import { isCountAlone, typedScan } from './typed-scan.ts'
import './choice-picker.css'
import './find-box.css'

interface FindBoxProps<Match> {
  label: string
  /** The screen has a label above the box. */
  labelled?: boolean
  placeholder?: string
  /** Searches. It is called again only once it has answered. */
  find: (text: string) => Promise<readonly Match[]>
  idOf: (match: Match) => string
  /** Draws a match. */
  children: (match: Match) => ReactNode
  /** What a screen reader says of a match, where its looks don't say what picking it does. */
  matchLabel?: (match: Match) => string
  /** Called with the box empty again. What is drawn because of it may take the focus with `autoFocus`. */
  onPick: (match: Match) => void
  /** Called with a scanned barcode. Left out, the box takes no scans. */
  onScan?: (gtin: string) => void
  /** The line shown when nothing matches. */
  none: (text: string) => string
  /** Makes that line a choice, which adds what was searched for. Enter picks it once a person can have read it. */
  onNone?: (text: string) => void
  onType?: () => void
  icon?: IconName
  id?: string
  /** The name of the wrong box when a form is refused because nothing was picked here. */
  name?: string
  box?: Ref<HTMLInputElement>
  autoFocus?: boolean
  invalid?: boolean
  disabled?: boolean
}

/**
 * Finds one thing among many by its name:
 *
 *   <FindBox label={…} find={text => query({ type: 'searchProducts', text })} idOf={…} none={…} onPick={add}>
 *     {product => product.name}
 *   </FindBox>
 *
 * Enter picks the first match, or the one that the arrow keys marked. It waits for the matches of the whole text, so that a
 * name and Enter, typed at once, pick what was typed.
 */
export const FindBox = <Match,>(props: FindBoxProps<Match>) => {
  const { label, find, idOf, children, matchLabel, onPick, onScan, none, onNone, onType, invalid = false } = props
  const ownId = useId()
  const id = props.id ?? ownId
  const [text, setText] = useState('')
  const [misread, setMisread] = useState(false)
  const [hasFocus, setHasFocus] = useState(false)
  const { rows, marked, step, landed, failed, refresh } = useMatches(text, async wanted =>
    // A person to add may be called "24".
    isCountAlone(wanted) && !onNone ? [] : find(wanted),
  )
  const keyHold = useKeyHold({ escapeGoesThrough: true, withClicksOn: () => true })
  const input = useRef<HTMLInputElement>(null)
  const waitsForMatches = useHoldUntilReady(keyHold, landed, () => {
    // The button that was clicked meanwhile has the focus. The keys before that click were typed for this box.
    input.current?.focus()
    return true
  })
  const wanted = text.trim()
  const open = hasFocus && wanted !== ''
  useImperativeHandle(props.box, () => input.current!)
  useLayoutEffect(() => input.current?.setCustomValidity(wanted && t('search.notPicked', { text: wanted })), [wanted])
  const found = !landed || rows.length > 0

  const type = (typed: string) => {
    setText(typed)
    setMisread(false)
    onType?.()
  }

  /** Keys typed too early go on to whatever stands in the box's place once the match is picked. */
  const pick = (match: Match) =>
    keyHold.handOver(() => {
      type('')
      onPick(match)
    })

  /** Answers whether the text was a scan, also one that didn't read properly. */
  const takesScan = (): boolean => {
    const scan = onScan && typedScan(text)
    if (!scan) return false
    type('')
    if (scan.gtin === null) setMisread(true)
    else onScan(scan.gtin)
    return true
  }

  const submit = () => {
    if (takesScan() || waitsForMatches('Enter')) return
    const match = rows[marked]
    if (failed) refresh()
    else if (match) pick(match)
    else onNone?.(wanted)
  }

  const onKeyDown = (event: KeyboardEvent) => {
    const { key } = event
    if (wanted === '') return
    if (key === 'Enter') submit()
    else if (key === 'Escape') type('')
    else if (key !== 'ArrowDown' && key !== 'ArrowUp') return
    else if (!waitsForMatches(key)) step(key === 'ArrowDown')
    event.preventDefault()
    event.stopPropagation()
  }

  const box = (
    <div className="search find-box">
      <Icon name={props.icon ?? (onScan ? 'barcode' : 'search')} />
      <input
        ref={input}
        id={id}
        name={props.name}
        className="field"
        role="combobox"
        aria-label={props.labelled ? undefined : label}
        aria-expanded={open && rows.length > 0}
        aria-controls={`${id}-list`}
        aria-activedescendant={open && rows.length > 0 ? `${id}-${marked}` : undefined}
        aria-invalid={invalid}
        placeholder={props.placeholder}
        autoComplete="off"
        spellCheck={false}
        {...marks({ takesScans: onScan && 'anywhere' })}
        // biome-ignore lint/a11y/noAutofocus: for places that are opened to find something
        autoFocus={props.autoFocus}
        disabled={props.disabled}
        value={text}
        onFocus={() => setHasFocus(true)}
        onBlur={() => setHasFocus(false)}
        onChange={event => {
          // React's `onFocus` doesn't hear the focus that a closing dialog gives back.
          setHasFocus(true)
          type(event.target.value)
        }}
        onKeyDown={onKeyDown}
      />
      {misread && (
        <p className="choice-list find-says" role="alert">
          {t('scan.misread')}
        </p>
      )}
      {open && rows.length > 0 && (
        <div
          ref={intoSight}
          className="choice-list"
          id={`${id}-list`}
          role="listbox"
          aria-label={label}
          aria-busy={!landed}
          {...marks({ covers: true })}
        >
          {rows.map((match, place) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the box has the keys
            <div
              key={idOf(match)}
              ref={place === marked ? intoSight : undefined}
              id={`${id}-${place}`}
              role="option"
              tabIndex={-1}
              aria-label={matchLabel?.(match)}
              aria-selected={place === marked}
              onMouseDown={preventDefaultHandler}
              onClick={() => pick(match)}
            >
              {children(match)}
              {place === marked && <KeyCap>Enter</KeyCap>}
            </div>
          ))}
        </div>
      )}
      {open && !found && (
        <div
          key={wanted}
          ref={intoSight}
          className="choice-list find-says"
          role="status"
          {...marks({ offer: onNone !== undefined && !failed })}
        >
          {failed || onNone ? (
            <button
              type="button"
              className="button button-quiet"
              onMouseDown={preventDefaultHandler}
              onClick={() => (failed ? refresh() : onNone?.(wanted))}
            >
              <Icon name={failed ? 'alert' : 'plus'} />
              {failed ? t('read.failed') : none(wanted)}
              <KeyCap>Enter</KeyCap>
            </button>
          ) : (
            none(wanted)
          )}
        </div>
      )}
    </div>
  )

  if (!props.labelled) return box
  return (
    <div className="labelled">
      <label htmlFor={id}>{label}</label>
      {box}
    </div>
  )
}
