import { Component, type ReactNode } from 'react'
import { ReadFailed } from '../kit/reads/read-place.tsx'

/**
 * Catches the failure of a screen, so that the other screens and the sale go on. It also stands around the whole page, so
 * that the window is never empty.
 */
export class ScreenFault extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError = () => ({ failed: true })

  private readonly drawAgain = (): void => this.setState({ failed: false })

  override render() {
    if (!this.state.failed) return this.props.children
    return (
      <section className="side-ground one-side">
        <ReadFailed read={{ state: 'failed', trying: false }} onTryAgain={this.drawAgain} autoFocus />
      </section>
    )
  }
}
