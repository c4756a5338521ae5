import { type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../shared/texts/index.ts'
import { Icon } from '../inputs/icon.tsx'
import { typedScan } from '../inputs/typed-scan.ts'
import { marks } from '../keys/marks.ts'
import { NEXT_KEY_MS } from '../keys/rules/scans.ts'
import { useRefusedScan } from '../keys/use-refused-scan.ts'
import { ClearFilters } from './clear-filters.tsx'
import type { ListFilter } from './list-filter.ts'
import '../inputs/choice-picker.css'
import '../inputs/find-box.css'

interface ListToolbarProps {
  /** The name of the list. */
  label: string
  filter: ListFilter
  /** Left out where the list has no search. */
  searchLabel?: string
  searchPlaceholder?: string
  autoFocus?: boolean
  /** Makes the search take scans. Called with the barcode, or null for a scan that didn't read properly. */
  onScan?: (gtin: string | null) => void
  /** Stands before the search, as a choice between two lists. */
  before?: ReactNode
  /** A `FilterSort`. */
  order?: ReactNode
  /** The chips that narrow the list. */
  children?: ReactNode
}

/**
 * The search and the order of a list, and the chips that narrow it. "Clear filters" appears where there is room for it
 * already, so that nothing moves.
 */
export const ListToolbar = ({
  label,
  filter,
  searchLabel,
  searchPlaceholder = '',
  autoFocus = false,
  onScan,
  before,
  order,
  children,
}: ListToolbarProps) => {
  const clear = filter.filtered && (
    <ClearFilters filter={filter} className="button button-quiet clear-filters">
      <Icon name="close" size={16} />
      <span>{t('list.clearAll')}</span>
    </ClearFilters>
  )
  return (
    <search className="toolbar" aria-label={t('list.toolbar', { list: label })}>
      {(before || searchLabel || order) && (
        <div className="find">
          {before}
          <div className="words">
            {searchLabel && (
              <ListSearch
                label={searchLabel}
                placeholder={searchPlaceholder}
                value={filter.text}
                autoFocus={autoFocus}
                onChange={filter.setText}
                onScan={onScan}
              />
            )}
            {order}
            {!children && clear}
          </div>
        </div>
      )}
      {children && (
        <div className="buttons">
          {children}
          {clear}
        </div>
      )}
    </search>
  )
}

interface ListSearchProps {
  label: string
  placeholder: string
  value: string
  onChange: (text: string) => void
  onScan?: (gtin: string | null) => void
  autoFocus?: boolean
}

const ListSearch = ({ label, placeholder, value: asked, onChange, onScan, autoFocus = false }: ListSearchProps) => {
  const field = useRef<HTMLInputElement>(null)
  /** Digits that may be the beginning of a barcode: the list is asked for them once no more follow. */
  const [digits, setDigits] = useState<string | null>(null)
  const value = digits ?? asked
  /** Somebody scanned into this search, which takes no scans. */
  const [scanned, setScanned] = useState(false)
  useRefusedScan(() => setScanned(document.activeElement === field.current))

  const ask = (text: string) => {
    setScanned(false)
    setDigits(null)
    onChange(text)
  }
  const askForDigits = useEffectEvent(ask)
  useEffect(() => {
    if (digits === null) return
    const waiting = setTimeout(askForDigits, NEXT_KEY_MS, digits)
    return () => clearTimeout(waiting)
  }, [digits])

  const submit = (event: KeyboardEvent) => {
    const scan = onScan && typedScan(value)
    if (scan) {
      event.preventDefault()
      ask('')
      onScan(scan.gtin)
      // Enter opens the first row, which must answer the whole text.
    } else if (digits !== null) flushSync(() => ask(digits))
  }

  // The search of the last visit is selected, so that typing replaces it.
  useLayoutEffect(() => {
    if (autoFocus) field.current?.select()
  }, [autoFocus])
  return (
    <div className="search find-box">
      <Icon name={onScan ? 'barcode' : 'search'} />
      <input
        ref={field}
        type="search"
        className="field"
        aria-label={label}
        placeholder={placeholder}
        autoComplete="off"
        spellCheck={false}
        // biome-ignore lint/a11y/noAutofocus: for screens that people open to search
        autoFocus={autoFocus}
        {...marks({ takesScans: onScan && 'anywhere' })}
        value={value}
        onBlur={() => setScanned(false)}
        onChange={({ target }) => (onScan && /^\d+$/.test(target.value) ? setDigits(target.value) : ask(target.value))}
        onKeyDown={event => {
          if (event.key === 'Enter') submit(event)
          if (event.key !== 'Escape' || value === '') return
          event.preventDefault()
          event.stopPropagation()
          ask('')
        }}
      />
      {scanned && (
        <p className="choice-list find-says" role="alert">
          {t('scan.notForThisBox')}
        </p>
      )}
      {value !== '' && (
        <button
          type="button"
          className="clear"
          aria-label={t('list.clearSearch')}
          onClick={() => {
            ask('')
            field.current?.focus()
          }}
        >
          <Icon name="close" size={16} />
        </button>
      )}
    </div>
  )
}
