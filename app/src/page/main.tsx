import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { App } from './app.tsx'
import { openKeyboard } from './keys/keyboard.ts'
import './look/fonts.css'
import './look/tokens.css'
import './look/pieces.css'

const root = document.getElementById('root')
if (!root) throw new Error('No #root element')
openKeyboard()
createRoot(root).render(
  <StrictMode>
    <App />
  </StrictMode>,
)
