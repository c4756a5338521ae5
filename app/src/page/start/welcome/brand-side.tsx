import { type PlainMessageKey, t } from '../../../shared/texts/index.ts'
import { Icon, type IconName } from '../../kit/inputs/icon.tsx'
import logo from '../../kit/look/logo-white.svg'

interface Aside {
  title: PlainMessageKey
  lede: PlainMessageKey
  steps: readonly (readonly [IconName, PlainMessageKey])[]
}

const ASIDES = {
  welcome: {
    title: 'welcome.title',
    lede: 'welcome.lede',
    steps: [
      ['user', 'welcome.stepBusiness'],
      ['lock', 'welcome.stepPc'],
      ['cash', 'welcome.stepSell'],
    ],
  },
  pairing: {
    title: 'pairing.asideTitle',
    lede: 'pairing.asideLede',
    steps: [
      ['user', 'pairing.asideApprove'],
      ['lock', 'pairing.asideKey'],
      ['cloudCheck', 'pairing.asideStaff'],
    ],
  },
  addPharmacy: {
    title: 'addPharmacy.asideTitle',
    lede: 'addPharmacy.asideLede',
    steps: [
      ['lock', 'addPharmacy.asideBusiness'],
      ['cloudCheck', 'addPharmacy.asidePc'],
      ['key', 'addPharmacy.asidePin'],
    ],
  },
} satisfies Record<string, Aside>

/** The part beside the panel of the welcome screen: the logo, and the steps that the panel leads through. */
export const BrandSide = ({ topic }: { topic: keyof typeof ASIDES }) => {
  const { title, lede, steps }: Aside = ASIDES[topic]
  return (
    <section className="brand-side">
      <img src={logo} width={149} height={32} alt={t('app.name')} />
      <h2>{t(title)}</h2>
      <p>{t(lede)}</p>
      <ol>
        {steps.map(([icon, step]) => (
          <li key={step}>
            <Icon name={icon} size={20} />
            {t(step)}
          </li>
        ))}
      </ol>
    </section>
  )
}
