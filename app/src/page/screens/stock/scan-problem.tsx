import { t } from '../../../shared/texts/index.ts'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { ErrorLine } from '../../kit/inputs/notice.tsx'
import { useWindowKeys } from '../../kit/keys/use-window-keys.ts'
import type { ScreenProps } from '../screen-props.ts'
import { type SizeClash, SizeClashAction } from '../size-clash.tsx'
import './scan-problem.css'

interface ScanProblemProps extends Pick<ScreenProps, 'session' | 'onGoTo'> {
  children: string | null
  clash?: SizeClash | undefined
  /** Left out where the barcode can't be linked, or not by this person. */
  onLink?: (() => void) | undefined
}

/** Says why a scan found nothing, with a button that helps. The line keeps its room while it is empty. */
export const ScanProblem = ({ children, clash, session, onGoTo, onLink }: ScanProblemProps) => (
  <div className="scan-problem">
    <ErrorLine>{children}</ErrorLine>
    {clash && <SizeClashAction clash={clash} session={session} onGoTo={onGoTo} />}
    {onLink && <LinkOffer onLink={onLink} />}
  </div>
)

const LinkOffer = ({ onLink }: { onLink: () => void }) => {
  useWindowKeys(event => {
    if (!event.altKey || event.code !== 'KeyL') return
    event.preventDefault()
    onLink()
  })
  return (
    <button type="button" className="button" onClick={onLink}>
      {t('link.offer')}
      <KeyCap>{t('link.offerKey')}</KeyCap>
    </button>
  )
}
