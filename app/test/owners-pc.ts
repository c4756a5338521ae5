/** The steps with which an owner brings a PC into their pharmacy, which the stand-in cloud knows. */
import { SIGNUP } from '@corvessa/testing/cloud'
import type { Page } from 'playwright-core'
import '../src/page/kit/clients/bridges.ts'
import type { DeviceCall } from '../src/shared/device-setup.ts'
import { press } from './counter.ts'

/** Sets the PC up by a call, without the forms of the welcome. The page may be loaded again before it hears the answer. */
export const setUpByCall = async (page: Page, call: DeviceCall): Promise<void> => {
  await page.getByRole('region', { name: 'Sign up or sign in' }).waitFor()
  await page.evaluate(one => corvessaDevice.call(one), call).catch(() => {})
}

export const signInAtCounter = async (page: Page): Promise<void> => {
  await page.getByRole('heading', { name: 'Who’s at the counter?' }).waitFor()
  await press(page, 'am', 'Enter', SIGNUP.pin, 'Enter')
  await page.getByRole('heading', { name: 'Open the till' }).waitFor()
}
