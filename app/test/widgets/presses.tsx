import { useState } from 'react'
import { ModalDialog } from '../../src/page/kit/inputs/dialogs.tsx'

/** Says which presses came through the door, and changes with some of them. */
export const Presses = () => {
  const [heard, hear] = useState('')
  const [saved, setSaved] = useState(false)
  const [asking, ask] = useState(false)
  const press = (name: string) => hear(before => `${before}${name} `)
  return (
    <main>
      <div className="buttons">
        <button
          type="button"
          className="button"
          onClick={({ currentTarget: { nextElementSibling: next } }) => {
            if (next instanceof HTMLElement) setTimeout(() => next.focus(), 500)
          }}
        >
          Slow
        </button>
        {['1', '2'].map(digit => (
          <button key={digit} type="button" className="button" onClick={() => press(digit)}>
            {digit}
          </button>
        ))}
        <button
          type="button"
          className="button"
          aria-label="Save"
          onClick={() => {
            press(saved ? 'opened' : 'saved')
            setSaved(true)
          }}
        >
          {saved ? 'Open' : 'Save'}
        </button>
        <button type="button" className="button" onClick={() => ask(true)}>
          Ask
        </button>
      </div>
      <output aria-label="Heard">{heard}</output>
      {asking && (
        <ModalDialog
          className="dialog"
          unasked="sale"
          labelledBy="price"
          onKey={({ key }) => key === 'Enter' && press('confirmed')}
        >
          <label id="price">
            Price <input className="field" data-assumes onChange={({ target }) => press(target.value)} />
          </label>
        </ModalDialog>
      )}
    </main>
  )
}
