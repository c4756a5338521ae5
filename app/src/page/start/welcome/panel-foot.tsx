import type { DeviceStep } from '../../kit/inputs/device-step.ts'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { ErrorLine, WarningLine } from '../../kit/inputs/notice.tsx'

interface PanelFootProps {
  step: DeviceStep
  /** The text of the button that sends the form. */
  submit: string
  /** Shows the notice as a warning, not as a refusal of what was typed. */
  warns?: boolean
  back?: { label: string; go: () => void }
}

/** The notice and the buttons under a form. They stay in sight, however long the form is. */
export const PanelFoot = ({ step: { busy, notice }, submit, warns, back }: PanelFootProps) => (
  <footer className="panel-foot">
    {warns ? <WarningLine>{notice}</WarningLine> : <ErrorLine>{notice}</ErrorLine>}
    {back && (
      <button type="button" className="button" disabled={busy} onClick={back.go}>
        {back.label}
      </button>
    )}
    <button type="submit" className="button button-go" disabled={busy}>
      {submit}
      <KeyCap>Enter</KeyCap>
    </button>
  </footer>
)
