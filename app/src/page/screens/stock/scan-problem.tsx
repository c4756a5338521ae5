import { t } from '../../../shared/texts/index.ts'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { ErrorLine } from '../../kit/inputs/notice.tsx'
import { useWindowKeys } from '../../kit/keys/use-window-keys.ts'
import './scan-problem.css'

interface ScanProblemProps {
  children: string | null
  /** Left out where the barcode can't be linked, or not by this person. */
  onLink?: () => void
}

/** What came of a scan that found nothing, and what can be done about it. Its room is kept. */
export const ScanProblem = ({ children, onLink }: ScanProblemProps) => (
  <div className="scan-problem">
    <ErrorLine>{children}</ErrorLine>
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
