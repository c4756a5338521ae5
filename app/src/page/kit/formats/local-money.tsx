import { formatLocalMoney } from './money.ts'

/** An amount with its currency in smaller, softer letters. */
export const LocalMoney = ({ children }: { children: number }) => {
  const [currency, ...figures] = formatLocalMoney(children).split(' ')
  return (
    <span className="money">
      <small>{currency} </small>
      {figures}
    </span>
  )
}

/** A change of an amount, with its sign. */
export const SignedMoney = ({ children }: { children: number }) => (
  <span className="money">
    {children > 0 ? '+' : '−'}
    <LocalMoney>{Math.abs(children)}</LocalMoney>
  </span>
)
