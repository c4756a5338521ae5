import { Component, type ReactNode } from 'react'
import { ReadFailed } from '../kit/reads/read-place.tsx'

/**
 * A screen that can't be drawn takes neither the others with it nor the sale in progress. Around the whole page, what stands
 * outside the screens leaves no empty window.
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
