import { StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { App } from './app.tsx'
import { openPointer } from './keys/double-presses.ts'
import { openKeyboard } from './keys/keyboard.ts'
import './look/fonts.css'
import './look/tokens.css'
import './look/pieces.css'
import './look/sides.css'
import './look/lists.css'

const root = document.getElementById('root')
if (!root) throw new Error('No #root element')
openKeyboard()
openPointer()
// At once: a key that came before the first drawing would find nobody yet who holds it.
flushSync(() =>
  createRoot(root).render(
    <StrictMode>
      <App />
    </StrictMode>,
  ),
)
