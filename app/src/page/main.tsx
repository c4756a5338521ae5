import { StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { App } from './app.tsx'
import { ScreenFault } from './frame/screen-fault.tsx'
import { selectClickedFigures } from './kit/inputs/focus.ts'
import { openDoor } from './kit/keys/door.ts'
import './kit/look/fonts.css'
import './kit/look/tokens.css'
import './kit/look/pieces.css'
import './kit/look/sides.css'
import './kit/look/lists.css'
import './kit/look/tables.css'
import './kit/look/typed-lines.css'
import './kit/look/forms.css'

const root = document.getElementById('root')
if (!root) throw new Error('No #root element')
openDoor()
selectClickedFigures()
// Drawn at once: only parts of the page that are drawn can hold a key that is typed too early.
flushSync(() =>
  createRoot(root).render(
    <StrictMode>
      <ScreenFault>
        <App />
      </ScreenFault>
    </StrictMode>,
  ),
)
