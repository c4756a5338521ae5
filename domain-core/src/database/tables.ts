import type { Kysely, Transaction as KyselyTransaction } from 'kysely'
import { coreMeta } from '../log/core-meta.ts'
import { entries, entriesWaiting } from '../log/entries.ts'
import { signedReports } from '../log/signed-reports.ts'
import { syncEvidence } from '../log/sync-evidence.ts'
import { dispensings, medicineFlags, medicineLines } from '../medicines/dispensing.ts'
import { patientSettings, patients } from '../medicines/patients.ts'
import { dutyPeriods, pharmacistRegistrations } from '../medicines/pharmacists.ts'
import { activity, activityWords } from '../oversight/activity.ts'
import { deviceClocks } from '../oversight/clock-skew.ts'
import { creditBlocks, creditLimits, creditPoints } from '../oversight/credit-rules.ts'
import { exceptions, exceptionsSeen } from '../oversight/exceptions.ts'
import { pcNames } from '../oversight/pc-names.ts'
import { staffActions } from '../oversight/removal-rules.ts'
import { retiredDevices, retirementChecks } from '../oversight/retirements.ts'
import { settingChanges, settingFrontier, settingSeen } from '../oversight/settings-rules.ts'
import { pharmacySettings } from '../people/pharmacy-settings.ts'
import { roleHistory, roles } from '../people/roles.ts'
import { pinHistory, signInAttempts } from '../people/sign-in.ts'
import { staffHistory, staffMembers, staffRoles } from '../people/staff-members.ts'
import type { SchemaOf, Table } from './table.ts'

/**
 * Every table, in the order of their making. Each is defined in the file of the capability that owns it.
 * Files of capabilities take types from here and nothing else, so that this list can be made from them.
 */

/** The entry log. */
export const logTables = [entries, entriesWaiting, retirementChecks] as const

/** What was heard from other PCs, and what the core remembers about itself. */
export const keptTables = [coreMeta, signedReports, syncEvidence] as const

/**
 * What is derived from the log, with the word indexes that search it: dropped and filled again whenever a shape or a
 * rule changes.
 */
export const projectionTables = [
  roles,
  staffMembers,
  staffRoles,
  signInAttempts,
  pharmacySettings,
  exceptions,
  exceptionsSeen,
  retiredDevices,
  pcNames,
  activity,
  activityWords,
  pharmacistRegistrations,
  dutyPeriods,
  patients,
  patientSettings,
  dispensings,
  medicineLines,
  medicineFlags,
  deviceClocks,
  creditBlocks,
  creditPoints,
  staffHistory,
  pinHistory,
  roleHistory,
  staffActions,
  creditLimits,
  settingChanges,
  settingFrontier,
  settingSeen,
] as const

type Listed = (typeof logTables)[number] | (typeof keptTables)[number] | (typeof projectionTables)[number]

export type Schema = SchemaOf<Extract<Listed, Table>>

export type Db = Kysely<Schema>
export type Transaction = KyselyTransaction<Schema>
