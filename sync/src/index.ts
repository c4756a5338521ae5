export { type CatalogueRelay, catalogueRelay } from './catalogue-relay.ts'
export * from './cloud-time.ts'
export { type ContributionsRelay, contributionsRelay } from './contributions-relay.ts'
export * from './device-proof.ts'
export * from './ed25519.ts'
export type { TooLarge } from './offering.ts'
export { ownerMarkSink } from './owner-marks.ts'
export type { ProvenPeer, SyncConnection } from './peer.ts'
export * from './pharmacy-keys.ts'
export type { Capability, CloseReason } from './protocol.ts'
export * from './reconnect-limit.ts'
export {
  type CatalogueManifest,
  type CloudHeld,
  type ContributionPage,
  catalogueManifestText,
  checkOwnerMark,
  cloudHeldText,
  contributionPageText,
  heldOf,
  isCatalogueManifest,
  isCloudHeld,
  isContributionPage,
  isDeviceRetirement,
  isOwnerMark,
  type OwnerMark,
  ownerMarkText,
  supersedes,
  type TimeKey,
  verifyCatalogueManifest,
  verifyCloudHeld,
  verifyContributionPage,
  verifyDeviceRetirement,
} from './statements.ts'
export {
  type Failure,
  openSyncNode,
  type SyncNode,
  type SyncNodeOptions,
  type SyncSession,
  type SyncStore,
  type TimeAnswer,
} from './sync-node.ts'
export {
  evidenceOf,
  hashedText,
  type KeyList,
  type KeyRecord,
  type Verification,
  verifyEntries,
} from './verify-entries.ts'
