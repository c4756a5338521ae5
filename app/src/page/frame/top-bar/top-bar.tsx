import type { ReactNode } from 'react'
import { t } from '../../../shared/texts/index.ts'
import logo from '../../kit/look/logo-white.svg'
import './top-bar.css'

/** Stands above every screen. Until somebody signs in it shows the brand alone. */
export const TopBar = ({ children }: { children?: ReactNode }) => (
  <header className="top-bar">
    <img className="top-bar-brand" src={logo} width={112} height={24} alt={t('app.name')} />
    {children}
  </header>
)
