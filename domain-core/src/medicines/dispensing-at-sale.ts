/**
 * The rules that a sale's medicines must meet, and what is recorded of them.
 *
 * 1. A sale with a line that needs a dispensing record says for whom and on whose prescription it is, or that there is no
 *    prescription. Any other sale says nothing of this.
 * 2. Where the rules want a pharmacist, one authorises the sale with their PIN, on a prescription.
 * 3. A line that a pharmacist merely signs off takes the pharmacist on duty, and never the PIN.
 * 4. With nobody on duty the counter sells on, and the owner is told once for that stretch of time.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { productKindOf } from '../catalogue/product-kind.ts'
import type { Transaction } from '../database/tables.ts'
import type { Actor } from '../people/actor.ts'
import { readPharmacySettings } from '../people/pharmacy-settings.ts'
import { readStaffMember } from '../people/staff-members.ts'
import type { EntryTypeName, PayloadOf } from '../projections/entry-types.ts'
import { unchecked } from '../vocabulary/checks.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { type AuthorisationsDeps, openAuthorisations, type TakeAuthorisation } from './authorisations.ts'
import type { DispensedLine, Dispensing, LineMedicine, PharmacistStamp } from './dispensing.ts'
import type { DutyAtSale, PharmacistOnDuty } from './duty.ts'
import { isFlagged, spanKey } from './medicine-flags.ts'
import {
  dispensingNeeds,
  medicineAttributesOf,
  medicineRecordOf,
  PRESCRIBER_MAX,
  PRESCRIPTION_REFERENCE_MAX,
} from './medicine-rules.ts'
import { findPatient, PATIENT_PERMISSION, patientName, patientPhone } from './patients.ts'
import { readRegistration } from './registrations.ts'

/** A priced line of a sale, with the attributes of its product. */
export interface SoldLine extends Omit<DispensedLine, 'line'> {
  source: 'catalogue' | 'local'
  precursor: boolean
  kind?: string | null
}

/** What the sale screen sends for a sale that needs a dispensing record. */
export interface DispensingRequest {
  patientId?: string | null
  newPatient?: { name: string; phone?: string | null } | null
  /** A name alone, where there is neither a prescription nor a patient. */
  patientName?: string | null
  prescriber?: string | null
  prescriptionReference?: string | null
  noPrescription?: boolean
  /** The authorisation of a pharmacist who gave their PIN for this sale. */
  authorisationId?: string | null
}

/** The medicines of a sale that meets the rules. */
export interface SaleMedicines {
  /** For each line of the sale, in its order. */
  lines: LineMedicine[]
  pharmacistOnDuty: PharmacistOnDuty | null
  stretchId: string | null
  /**
   * Records the dispensing and what else the medicines need, right after the sale's own entry. Null when the sale needs no
   * dispensing record.
   */
  write(add: AddAny, sale: { saleId: string; receiptNumber: string }): Promise<DispensingSummary | null>
}

export interface DispensingSummary {
  dispensingId: string
  patientId: string | null
  patientName: string | null
  pharmacistName: string | null
}

/** Records an entry. It may answer the entry's id or nothing. */
type AddAny = <T extends EntryTypeName>(type: T, payload: PayloadOf<T>) => Promise<unknown>

/** Checks the medicines of a sale. Refuses the sale, or answers what is to be recorded; writes nothing. */
export type ForSale = (
  trx: Transaction,
  seller: Actor,
  lines: readonly SoldLine[],
  request: DispensingRequest | null | undefined,
) => Promise<SaleMedicines>

export interface DispensingDeps extends AuthorisationsDeps {
  countryPack: CountryPack
  dutyAtSale: (trx: Transaction) => Promise<DutyAtSale>
}

export const openDispensing = (deps: DispensingDeps) => {
  const { scope, ids, countryPack, today, dutyAtSale } = deps
  const { businessId, pharmacyId } = scope
  const authorisations = openAuthorisations(deps)

  /** The patient of the sale: picked, or added with it. */
  const readPatient = async (trx: Transaction, seller: Actor, picked: unknown, added: unknown) => {
    if (isGiven(picked) && isGiven(added)) invalid('Pick a Patient or add a new one, not both.')
    if (isGiven(picked)) return { ...(await findPatient(trx, pharmacyId, picked)), isNew: false }
    if (!isGiven(added)) return null
    if (!seller.permissions.has(PATIENT_PERMISSION)) {
      refuse('notPermitted', "You don't have permission to add a Patient: pick one, or ask someone who may.")
    }
    const { name, phone }: { name?: unknown; phone?: unknown } = Object(added)
    return { name: patientName(name), phone: patientPhone(phone), patientId: ids.next(), isNew: true }
  }

  /** Checks what the counter sent for a sale that needs a dispensing record. */
  const checkRequest = async (
    trx: Transaction,
    seller: Actor,
    asked: DispensingRequest,
    needs: { pharmacist: boolean; forClassA: boolean },
  ) => {
    const request = unchecked(asked)
    const noPrescription = request.noPrescription === true
    const prescriber = optionalField(request.prescriber, 'A prescriber', PRESCRIBER_MAX)
    const reference = optionalField(request.prescriptionReference, 'A prescription number', PRESCRIPTION_REFERENCE_MAX)
    if (noPrescription && needs.pharmacist) {
      refuse(
        'prescriptionNeeded',
        needs.forClassA
          ? 'This Pharmacy requires a pharmacist and a prescription for Class A: a patient and a prescriber.'
          : 'Controlled medicines need a prescription: a patient and a prescriber.',
      )
    }
    if (noPrescription && (prescriber !== null || reference !== null)) {
      invalid('With no prescription there is no prescriber or prescription number.')
    }
    const patient = await readPatient(trx, seller, request.patientId, request.newPatient)
    const nameAlone = isGiven(request.patientName) ? patientName(request.patientName) : null
    if (nameAlone !== null && (!noPrescription || patient)) {
      invalid('A name alone is only for No prescription; a prescription names a Patient.')
    }
    if (!noPrescription && !patient) invalid('Who is this medicine for? A prescription names the patient.')
    if (!noPrescription && prescriber === null) invalid('Which doctor or clinic wrote the prescription?')
    const authorisationId = typeof request.authorisationId === 'string' ? request.authorisationId : null
    if (needs.pharmacist && authorisationId === null) {
      refuse('pharmacistPinNeeded', 'A pharmacist must enter their PIN for this Sale.')
    }
    const record = {
      patientId: patient?.patientId ?? null,
      patientName: patient?.name ?? nameAlone,
      prescriber,
      prescriptionReference: reference,
      noPrescription,
    } satisfies Partial<Dispensing>
    return { record, newPatient: patient?.isNew ? patient : null, authorisationId }
  }

  const forSale = async (
    takeAuthorisation: TakeAuthorisation,
    ...[trx, seller, sold, asked]: Parameters<ForSale>
  ): Promise<SaleMedicines> => {
    const settings = await readPharmacySettings(trx, pharmacyId)
    const rulesOf = sold.map(line => medicineAttributesOf(countryPack, line))
    const { medicineRules } = countryPack
    const needs = dispensingNeeds(rulesOf, medicineRules, settings.requirePharmacistForClassA)
    if (asked && !needs.dispensing) invalid('No line of this Sale needs a Dispensing record.')
    if (!asked && needs.dispensing) {
      refuse(
        'dispensingNeeded',
        'Who is this medicine for? Its Dispensing record needs the prescription, or No prescription.',
      )
    }
    const request = asked
      ? await checkRequest(trx, seller, asked, {
          pharmacist: needs.pharmacist,
          forClassA: settings.requirePharmacistForClassA,
        })
      : null
    const authorisationId = request?.authorisationId ?? null
    const byPin = authorisationId === null ? null : await takeAuthorisation(trx, authorisationId)
    const { onDuty, stretchId } = await dutyAtSale(trx)
    const stampOnDuty = onDuty && stampOf(onDuty)
    const pharmacist = byPin ?? stampOnDuty

    const lines = sold.map((line, at): LineMedicine => {
      const attributes = rulesOf[at]!
      const { takesClass } = attributes
      const { key: kind } = productKindOf(countryPack, line.kind)
      const record = medicineRecordOf(attributes, medicineRules)
      return {
        medicineClass: takesClass ? line.medicineClass : null,
        controlled: takesClass && line.controlled,
        precursor: takesClass && line.precursor,
        ...(kind === countryPack.defaultProductKind ? {} : { kind }),
        record,
        pharmacist: record === 'dispensing' ? pharmacist : record === 'signOff' ? stampOnDuty : null,
      }
    })
    const dispensed = (isMeant: (medicine: LineMedicine) => boolean): DispensedLine[] =>
      lines.flatMap((medicine, at) => (isMeant(medicine) ? [dispensedLine(sold[at]!, medicine, at)] : []))

    /** Whether this is the first such sale of the stretch or day that this PC knows of. Only that one raises a warning. */
    const isNews = async (kind: 'noPharmacistOnDuty' | 'noPrescriptionDay', of: string) =>
      !(await isFlagged(trx, kind, spanKey(pharmacyId, of)))
    const isUnsupervised = lines.some(line => line.record !== null && line.pharmacist === null)
    const newStretch = stretchId !== null && isUnsupervised && (await isNews('noPharmacistOnDuty', stretchId))
    const day = today()
    const newDay = request?.record.noPrescription === true && (await isNews('noPrescriptionDay', day))

    return {
      lines,
      pharmacistOnDuty: onDuty,
      stretchId,
      write: async (add, { saleId, receiptNumber }) => {
        const ofSale = { saleId, receiptNumber, by: seller.staff.staffMemberId }
        if (request?.newPatient) {
          const { patientId, name, phone } = request.newPatient
          const { by } = ofSale
          await add('patientAdded', { patientId, businessId, homePharmacyId: pharmacyId, name, phone, by })
        }
        const dispensingId = ids.next()
        if (request) {
          await add('dispensing', {
            ...ofSale,
            ...request.record,
            dispensingId,
            lines: dispensed(({ record }) => record === 'dispensing'),
            pharmacist,
            authorisedBy: byPin ? 'pin' : onDuty ? 'onDuty' : null,
            superintendent: await readSuperintendent(trx, settings.superintendentPharmacistId),
          })
        }
        const precursors = dispensed(({ precursor }) => precursor)
        if (precursors.length > 0) await add('precursorSold', { ...ofSale, lines: precursors })
        if (newStretch) await add('noPharmacistOnDuty', { ...ofSale, stretchId })
        if (newDay) await add('noPrescriptionDay', { ...ofSale, day })
        if (!request) return null
        const { patientId, patientName: name } = request.record
        const vouched = pharmacist && (await readStaffMember(trx, scope, pharmacist.staffMemberId))
        return { dispensingId, patientId, patientName: name, pharmacistName: vouched?.name ?? null }
      },
    }
  }

  return {
    commands: authorisations.commands,

    /**
     * Wraps the whole of the command that sells, outside its transaction. When it fails, what a pharmacist authorised with
     * their PIN is there for the next try.
     *
     *   dispensing.duringSale(forSale => writeEntriesWithIds(async (trx, add) => {
     *     const medicines = await forSale(trx, seller, lines, request)
     *     await add('sale', { … })
     *     const dispensing = await medicines.write(add, { saleId, receiptNumber })
     *   }))
     */
    duringSale: <R>(sell: (forSale: ForSale) => Promise<R>): Promise<R> =>
      authorisations.spending(take => sell((...asked) => forSale(take, ...asked))),
  }
}

const invalid = (sentence: string): never => refuse('invalidDispensing', sentence)

const isGiven = (value: unknown): boolean => value !== undefined && value !== null

const optionalField = (value: unknown, what: string, most: number): string | null => {
  if (!isGiven(value)) return null
  if (typeof value !== 'string') return invalid(`${what} is text.`)
  const text = value.trim().replace(/\s+/g, ' ')
  return text.length > most ? invalid(`${what} is at most ${most} characters.`) : text || null
}

const stampOf = ({ staffMemberId, registrationNumber }: PharmacistStamp): PharmacistStamp => ({
  staffMemberId,
  registrationNumber,
})

/** The Superintendent Pharmacist, who answers to the authorities, even when their registration has expired. */
const readSuperintendent = async (trx: Transaction, staffMemberId: string | null): Promise<PharmacistStamp | null> => {
  if (staffMemberId === null) return null
  const registration = await readRegistration(trx, staffMemberId)
  return registration && { staffMemberId, registrationNumber: registration.number }
}

const dispensedLine = (sold: SoldLine, { medicineClass, controlled }: LineMedicine, line: number): DispensedLine => ({
  line,
  stockItemId: sold.stockItemId,
  productId: sold.productId,
  name: sold.name,
  strength: sold.strength,
  packLevel: sold.packLevel,
  quantity: sold.quantity,
  baseUnitQuantity: sold.baseUnitQuantity,
  medicineClass,
  controlled,
})
