import type { Verifier } from './ed25519.ts'
import {
  type CatalogueManifest,
  catalogueManifestText,
  isCatalogueManifest,
  type TimeKey,
  verifyCatalogueManifest,
} from './statements.ts'

/** Where a PC keeps its Master Catalogue copy, and the parts of the next one. */
export interface CatalogueCopies {
  loaded(): Promise<string | null>
  refused(serial: number): Promise<boolean>
  partsHeld(serial: number): Promise<number[]>
  part(serial: number, index: number): Promise<string | null>
  keepPart(serial: number, index: number, text: string): Promise<void>
  load(copy: { serial: number; version: string; parts: number; manifest: string }): Promise<boolean>
}

export interface CatalogueRelayOptions {
  country: string
  timeKeys: () => readonly TimeKey[]
  verifier: Verifier
  onLoaded?: (manifest: CatalogueManifest) => void
}

/** Manifests whose signature was checked already: several peers offer the same copy again and again. */
const CHECKED_KEPT = 16

export type CatalogueRelay = ReturnType<typeof catalogueRelay>

/** Master Catalogue copies that peers pass to each other. They are believed by the cloud's signature alone. */
export const catalogueRelay = (copies: CatalogueCopies, options: CatalogueRelayOptions) => {
  const { country, timeKeys, verifier, onLoaded } = options
  let copyHeld: CatalogueManifest | null | undefined
  const refused = new Set<number>()
  const checked = new Set<string>()

  const held = async (): Promise<CatalogueManifest | null> => {
    if (copyHeld === undefined) copyHeld = manifestIn(await copies.loaded())
    return copyHeld
  }

  const isGenuine = (manifest: CatalogueManifest): boolean => {
    const text = `${catalogueManifestText(manifest)}\n${manifest.sig}`
    if (checked.has(text)) return true
    if (!verifyCatalogueManifest(manifest, timeKeys(), verifier)) return false
    if (checked.size >= CHECKED_KEPT) checked.clear()
    checked.add(text)
    return true
  }

  return {
    held,

    /** The parts to fetch of a copy that a peer has; empty when this PC doesn't want the copy. */
    wanted: async (manifest: CatalogueManifest): Promise<number[]> => {
      const { serial, parts } = manifest
      if (manifest.country !== country || refused.has(serial) || serial <= ((await held())?.serial ?? 0)) return []
      if (await copies.refused(serial)) {
        refused.add(serial)
        return []
      }
      if (!isGenuine(manifest)) return []
      const have = new Set(await copies.partsHeld(serial))
      const missing = [...parts.keys()].filter(index => !have.has(index))
      // All parts are here, but the copy isn't loaded, as after a crash: taking the last part again loads it.
      return missing.length > 0 ? missing : [parts.length - 1]
    },

    part: async (serial: number, index: number): Promise<string | null> =>
      (await held())?.serial === serial ? copies.part(serial, index) : null,

    took: async (
      manifest: CatalogueManifest,
      index: number,
      text: string,
    ): Promise<'kept' | 'complete' | 'refused'> => {
      const { serial, version, parts } = manifest
      await copies.keepPart(serial, index, text)
      if ((await copies.partsHeld(serial)).length < parts.length) return 'kept'
      if (!(await copies.load({ serial, version, parts: parts.length, manifest: JSON.stringify(manifest) }))) {
        refused.add(serial)
        return 'refused'
      }
      copyHeld = manifest
      try {
        onLoaded?.(manifest)
      } catch {
        // The copy is loaded all the same.
      }
      return 'complete'
    },
  }
}

const manifestIn = (text: string | null): CatalogueManifest | null => {
  try {
    const manifest: unknown = JSON.parse(text ?? 'null')
    return isCatalogueManifest(manifest) ? manifest : null
  } catch {
    return null
  }
}
