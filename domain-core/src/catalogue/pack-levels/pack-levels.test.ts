import { expect, test } from 'vitest'
import { type LevelSources, levelsRead } from './pack-levels.ts'

const here = 'this pharmacy'
const box = (baseUnits: number, name = 'box') => ({ name, baseUnits })
const strip = { name: 'strip', baseUnits: 10 }
const tin = { name: 'tin', baseUnits: 1000 }
const none: LevelSources = { kept: [], priced: [], own: [], copy: [], added: [] }

test.each<[string, Partial<LevelSources>, unknown]>([
  ['the catalogue alone', { copy: [strip, box(100)] }, [strip, box(100)]],
  [
    'what is kept goes before the catalogue, and new levels follow',
    { kept: [box(120)], copy: [strip, box(100)] },
    [box(120), strip],
  ],
  [
    'a priced level takes the place of the catalogue’s own',
    { priced: [box(50, 'Boxes'), tin], copy: [strip, box(100)] },
    [strip, box(50, 'Boxes'), tin],
  ],
  ['a priced level is shown once', { priced: [box(50)], copy: [box(100), box(120, 'boxes'), strip] }, [box(50), strip]],
  [
    'a kept level goes before a priced one',
    { kept: [box(120)], priced: [box(50, 'Boxes')], copy: [strip] },
    [box(120), strip],
  ],
  [
    'a local product: its own, then priced, then added',
    { own: [strip], priced: [tin], added: [{ ...box(6), pharmacyId: here }] },
    [strip, tin, box(6)],
  ],
  [
    'a local product keeps what its stock item keeps',
    { kept: [box(120)], own: [box(100, 'Box'), strip] },
    [box(120), strip],
  ],
  [
    'an added level takes the place of the catalogue’s, at the end',
    { copy: [box(100), strip], added: [{ ...box(6), pharmacyId: 'x' }] },
    [strip, box(6)],
  ],
  [
    'what this pharmacy added goes before another’s',
    {
      copy: [strip],
      added: [
        { ...box(8), pharmacyId: 'x' },
        { ...box(6, 'Box'), pharmacyId: here },
      ],
    },
    [strip, box(6, 'Box')],
  ],
])('pack levels: %s', (_what, sources, levels) => {
  expect(levelsRead({ ...none, ...sources }, here)).toEqual(levels)
})
