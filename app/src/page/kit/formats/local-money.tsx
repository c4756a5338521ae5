import { formatLocalMoney } from './money.ts'

/** An amount as a screen shows it: the figures lead, the currency stands back. */
export const LocalMoney = ({ children }: { children: number }) => {
  const [currency, ...figures] = formatLocalMoney(children).split(' ')
  return (
    <span className="money">
      <small>{currency} </small>
      {figures}
    </span>
  )
}

/** What an amount changes by. */
export const SignedMoney = ({ children }: { children: number }) => (
  <span className="money">
    {children > 0 ? '+' : '−'}
    <LocalMoney>{Math.abs(children)}</LocalMoney>
  </span>
)
