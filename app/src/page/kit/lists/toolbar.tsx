import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { Icon } from '../inputs/icon.tsx'
import type { ListFilter } from './list-filter.ts'

interface ListToolbarProps {
  /** The list's name. */
  label: string
  filter: ListFilter
  /** Left out where there are no words to search for. */
  searchLabel?: string
  searchPlaceholder?: string
  autoFocus?: boolean
  /** Stands before the search: another list to search in, for example. */
  before?: ReactNode
  /** A `FilterSort`. */
  order?: ReactNode
  /** The chips that narrow the list. */
  children?: ReactNode
}

/**
 * Finding in a list: words and the order above, below it what narrows it. "Clear filters" comes where there is room for it,
 * so that no row moves.
 */
export const ListToolbar = ({
  label,
  filter,
  searchLabel,
  searchPlaceholder = '',
  autoFocus = false,
  before,
  order,
  children,
}: ListToolbarProps) => {
  const clear = filter.filtered && (
    <button type="button" className="button button-quiet clear-filters" onClick={filter.clear}>
      <Icon name="close" size={16} />
      <span>{t('list.clearAll')}</span>
    </button>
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
  autoFocus?: boolean
}

const ListSearch = ({ label, placeholder, value, onChange, autoFocus = false }: ListSearchProps) => {
  const field = useRef<HTMLInputElement>(null)
  // What was searched for before gives way to what is typed now.
  useLayoutEffect(() => {
    if (autoFocus) field.current?.select()
  }, [autoFocus])
  return (
    <div className="search">
      <Icon name="search" />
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
        value={value}
        onChange={event => onChange(event.target.value)}
        onKeyDown={event => {
          if (event.key !== 'Escape' || value === '') return
          event.preventDefault()
          event.stopPropagation()
          onChange('')
        }}
      />
      {value !== '' && (
        <button
          type="button"
          className="clear"
          aria-label={t('list.clearSearch')}
          onClick={() => {
            onChange('')
            field.current?.focus()
          }}
        >
          <Icon name="close" size={16} />
        </button>
      )}
    </div>
  )
}
