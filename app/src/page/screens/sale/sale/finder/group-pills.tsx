import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { useFittingRow } from '../../../../kit/inputs/fitting-row.ts'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { KeyCap } from '../../../../kit/inputs/key-cap.tsx'
import { cycleIndex } from '../../../../kit/keys/cycle-index.ts'
import { digitOf } from '../../../../kit/keys/digit.ts'
import { useWindowKeys } from '../../../../kit/keys/use-window-keys.ts'
import type { Tiles } from './use-tiles.ts'
import './group-pills.css'

interface GroupPillsProps {
  tiles: Tiles
  /** Null is the favourites. */
  onPick: (groupId: string | null) => void
  /** The menu is about to open. */
  onMenu: () => void
  /** Whether Alt keys are for the pills now. */
  active: boolean
}

const MORE_DIGIT = 9

/** The pharmacy's groups of products, the favourites first. Those that the row has no room for stand in a menu. */
export const GroupPills = ({ tiles: { groups, group }, onPick, onMenu, active }: GroupPillsProps) => {
  const row = useRef<HTMLDivElement>(null)
  const ruler = useRef<HTMLDivElement>(null)
  const pills = [{ id: null, name: t('groups.favourites') }, ...groups.map(({ groupId: id, name }) => ({ id, name }))]
  const current = pills.findIndex(({ id }) => id === (group?.groupId ?? null))
  const fitting = Math.max(1, useFittingRow(row, ruler, current, pills.map(({ name }) => name).join()))
  const shown = pills.slice(0, fitting)
  const rest = pills.slice(fitting)
  const hidden = current >= fitting ? pills[current] : undefined
  /** The place in the menu that the arrow keys have reached; null while it is closed. */
  const [marked, mark] = useState<number | null>(null)
  const open = marked !== null && rest.length > 0

  const pick = (groupId: string | null) => {
    mark(null)
    onPick(groupId)
  }
  const toggleMenu = () => {
    if (rest.length === 0) return
    if (!open) onMenu()
    mark(open ? null : Math.max(0, current - fitting))
  }

  useWindowKeys(
    event => {
      if (groups.length === 0) return
      if (event.altKey && !event.ctrlKey && !event.metaKey) {
        const digit = digitOf(event)
        const arrow = event.key === 'ArrowLeft' || event.key === 'ArrowRight'
        const pill = arrow ? pills[cycleIndex(current, pills.length, event.key === 'ArrowRight')] : shown[digit - 1]
        if (digit === MORE_DIGIT) toggleMenu()
        else if (pill) pick(pill.id)
        else return
      } else if (open && (event.key === 'ArrowDown' || event.key === 'ArrowUp')) {
        mark(cycleIndex(marked, rest.length, event.key === 'ArrowDown'))
      } else if (open && event.key === 'Enter') {
        pick(rest[marked]?.id ?? null)
      } else if (open && event.key === 'Escape') {
        mark(null)
      } else {
        // Any other key closes the menu, and is for the search.
        if (open && event.key !== 'Alt') mark(null)
        return
      }
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    { active, first: true },
  )

  const pressedElsewhere = useEffectEvent((event: PointerEvent) => {
    if (!(event.target instanceof Element && event.target.closest('.pill-more'))) mark(null)
  })
  useEffect(() => {
    if (!open) return
    const listener = (event: PointerEvent) => pressedElsewhere(event)
    window.addEventListener('pointerdown', listener, true)
    return () => window.removeEventListener('pointerdown', listener, true)
  }, [open])

  // Drawn from the first moment on: the menu's keys must be heard before the search's.
  if (groups.length === 0) return null
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see
    <div className="pills" ref={row} role="group" aria-label={t('groups.label')}>
      <div className="pill-ruler" ref={ruler} inert aria-hidden="true">
        {pills.map(({ id, name }) => (
          <span key={id} className="chip">
            {id === null && <Icon name="star" size={16} />}
            {name}
          </span>
        ))}
        {[t('groups.more'), pills[current]?.name].map((name, form) => (
          <span key={form === 0 ? 'more' : 'current'} className="chip">
            {name}
            <Icon name="chevronDown" size={16} />
          </span>
        ))}
      </div>
      {shown.map(({ id, name }, place) => (
        <button
          key={id}
          type="button"
          className="chip"
          aria-pressed={place === current}
          title={place < MORE_DIGIT - 1 ? `${name} (Alt+${place + 1})` : name}
          onClick={() => pick(id)}
        >
          {id === null && <Icon name="star" size={16} />}
          {name}
          {place < MORE_DIGIT - 1 && <KeyCap goesWith="alt">{t('groups.keyCap', { digit: place + 1 })}</KeyCap>}
        </button>
      ))}
      {rest.length > 0 && (
        <div className="pill-more">
          <button
            type="button"
            className="chip"
            aria-pressed={hidden !== undefined}
            aria-expanded={open}
            aria-label={hidden ? `${t('groups.moreLabel')}: ${hidden.name}` : t('groups.moreLabel')}
            title={`${t('groups.moreLabel')} (Alt+${MORE_DIGIT})`}
            onClick={toggleMenu}
          >
            {hidden?.name ?? t('groups.more')}
            <Icon name="chevronDown" size={16} />
            <KeyCap goesWith="alt">{t('groups.keyCap', { digit: MORE_DIGIT })}</KeyCap>
          </button>
          {open && (
            <div className="pill-menu">
              {rest.map(({ id, name }, place) => (
                <button
                  key={id}
                  type="button"
                  data-marked={place === marked || undefined}
                  aria-pressed={id === hidden?.id}
                  onMouseMove={() => mark(place)}
                  onClick={() => pick(id)}
                >
                  {name}
                  {id === hidden?.id && <Icon name="check" size={16} />}
                </button>
              ))}
            </div>
          )}
        </div>
      )}
    </div>
  )
}
