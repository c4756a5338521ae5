import type { Walk } from '@corvessa/testing/walk'
import { press } from '../../../../../test/counter.ts'
import { dispenseMedicines } from '../../../../../test/dispensed-medicines.ts'
import { pageCore, setUpOwner } from '../../../../../test/page-core.ts'

export const walk: Walk = {
  args: [],
  inNewPharmacy: true,
  go: async (page, picture) => {
    const openPatients = async () => {
      await press(page, 'Control+3')
      await page.getByRole('tab', { name: 'Patients' }).click()
    }
    await setUpOwner(page)
    await openPatients()
    await page.getByText('No Patients yet').waitFor()
    await picture('patients-none')
    await press(page, 'Control+1', '100', 'Enter')
    await page.getByRole('textbox', { name: 'Find a product' }).waitFor()
    await dispenseMedicines(pageCore(page))
    await openPatients()
    await page.getByText('No Dispensing record names them yet.').waitFor()
    await picture('patients-never-dispensed')
    await press(page, 'ArrowDown', 'ArrowDown')
    await page.getByText('10 of 12').waitFor()
    await picture('patients')
    await page.getByRole('button', { name: 'Change details' }).focus()
    await press(page, 'Enter', 'Backspace')
    await picture('patients-form')
    await press(page, 'Enter')
    await page.getByText('Adwoa Sarpon’s details were saved.').waitFor()
    await page.getByRole('button', { name: 'Add a Patient' }).focus()
    await press(page, 'Enter')
    await page.getByRole('dialog').waitFor()
    await press(page, 'Enter')
    await page.getByText('Type their name.').waitFor()
    await picture('patients-form-refused')
    await press(page, 'Yaa Asantewaa', 'Enter')
    await page.getByText('Yaa Asantewaa was added.').waitFor()
    await picture('patients-added')
  },
}
