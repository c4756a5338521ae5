/** The records of the running program, for tests and pictures that need more in them than their screen puts there. */
import type { Core } from '@corvessa/domain-core'
import type { Page } from 'playwright-core'
import '../src/page/kit/clients/bridges.ts'
import type { WriterRequest } from '../src/shared/writer-requests.ts'

type PageCore = Pick<Core, 'execute' | 'query'>

export const askWriter = async <Result>(page: Page, request: WriterRequest): Promise<Result> => {
  const answer = await page.evaluate(asked => corvessaWriter.call<Result>(asked), request)
  if (answer.ok) return answer.result
  throw new Error(answer.error.message)
}

export const pageCore = (page: Page): { core: PageCore } => ({
  core: {
    execute: command => askWriter(page, { kind: 'execute', command }),
    query: query => askWriter(page, { kind: 'query', query }),
  },
})

/** Sets up a new pharmacy's first Owner, who is signed in then. */
export const setUpOwner = async (page: Page, name = 'Ama Mensah', pin = '4071'): Promise<void> => {
  await page.getByLabel('Your name').fill(name)
  await page.getByLabel('Choose your PIN').fill(pin)
  await page.getByLabel('Type the PIN again').fill(pin)
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Open the till' }).waitFor()
}

/** Signs in the Owner of a demo, whose till is closed. */
export const signInToDemo = async (page: Page): Promise<void> => {
  await page.getByRole('button', { name: 'Ama Mensah' }).click()
  await page.keyboard.type('4071')
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Open the till' }).waitFor()
}
