import type { PharmacySettings } from './choice-texts.ts'

/** A small picture of the sale screen: tiles, the basket, and the place where the payment opens. */
export const PaymentLayoutSketch = ({ layout }: { layout: PharmacySettings['paymentLayout'] }) => (
  <svg className="settings-sketch" viewBox="0 0 120 76" aria-hidden="true">
    <g className="sheets">
      <rect x="6" y="8" width="30" height="22" />
      <rect x="42" y="8" width="30" height="22" />
      <rect x="6" y="36" width="30" height="22" />
      <rect x="42" y="36" width="30" height="22" />
      <rect x="80" y="0" width="41" height="76" />
    </g>
    {layout === 'inline' ? (
      <>
        <rect className="payment" x="84" y="42" width="32" height="30" rx="2" />
        <rect className="step" x="88" y="60" width="24" height="8" rx="2" />
      </>
    ) : (
      <>
        <rect className="veil" width="120" height="76" />
        <rect className="drawer-in-front" x="22" y="34" width="76" height="36" rx="3" />
        <rect className="step" x="64" y="56" width="28" height="8" rx="2" />
      </>
    )}
  </svg>
)
