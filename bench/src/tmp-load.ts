import { makeCatalogue } from '../../testing/src/catalogue.ts'
import { chanceOf } from '@corvessa/testing'
import Database from 'better-sqlite3-multiple-ciphers'
import { rmSync } from 'node:fs'
import { productWordsOf } from '../../domain-core/src/catalogue/words.ts'

const copy = makeCatalogue(20000, chanceOf(3))
for (const encrypted of [true]) for (const mode of ['single', 'multi', 'json', 'single-sorted', 'json-sorted']) {
  const file = '/work/tmp-load.db'
  rmSync(file, { force: true })
  const db = new Database(file)
  if (encrypted) db.pragma(`hexkey = '${'ab'.repeat(32)}'`)
  db.pragma('locking_mode = EXCLUSIVE'); db.pragma('journal_mode = WAL'); db.pragma('synchronous = FULL')
  db.exec(`create table p (id text not null primary key, name text, strength text, form text, base_unit text, pack_levels text, medicine_class text, controlled integer, precursor integer, tax_category text, kind text);
  create table w (product_id text not null, word text not null, constraint w_pk primary key (word, product_id));
  create table b (gtin text not null primary key, product_id text not null, pack_level text not null);`)
  const ps = copy.products.map(p => [p.productId, p.name, p.strength, p.form, p.baseUnit, JSON.stringify(p.packLevels), p.medicineClass, 0, 0, p.taxCategory, null])
  const ws = copy.products.flatMap(p => productWordsOf(p).map(w => [p.productId, w]))
  const bs = copy.products.flatMap(p => p.barcodes.map(b => [b.gtin, p.productId, b.packLevel]))
  if (mode.endsWith('sorted')) {
    ps.sort((a, b) => a[0]! < b[0]! ? -1 : 1); ws.sort((a, b) => a[1]! < b[1]! ? -1 : a[1]! > b[1]! ? 1 : a[0]! < b[0]! ? -1 : 1); bs.sort((a, b) => a[0]! < b[0]! ? -1 : 1)
  }
  const t = performance.now()
  db.exec('begin')
  for (const [table, rows] of [['p', ps], ['w', ws], ['b', bs]] as const) {
    const n = rows[0]!.length
    if (mode.startsWith('single')) {
      const s = db.prepare(`insert into ${table} values (${Array(n).fill('?').join()})`)
      for (const r of rows) s.run(r as never)
    } else if (mode === 'multi') {
      const s = db.prepare(`insert into ${table} values ${Array(50).fill(`(${Array(n).fill('?').join()})`).join()}`)
      for (let i = 0; i + 50 <= rows.length; i += 50) s.run((rows.slice(i, i + 50) as unknown[][]).flat() as never)
    } else {
      const s = db.prepare(`insert into ${table} select ${Array.from({ length: n }, (_, i) => `value ->> ${i}`).join()} from json_each(?)`)
      for (let i = 0; i < rows.length; i += 500) s.run(JSON.stringify(rows.slice(i, i + 500)))
    }
  }
  const t2 = performance.now()
  db.exec('commit')
  console.log(mode, encrypted, ps.length, ws.length, bs.length, (t2 - t).toFixed(0), (performance.now() - t2).toFixed(0))
  if (mode === 'single') {
    const t3 = performance.now()
    const all = db.prepare('select * from p').all(); const t4 = performance.now(); db.prepare('select * from w').all(); const t5 = performance.now()
    db.prepare('select * from b').all()
    console.log('read', (t4 - t3).toFixed(0), (t5 - t4).toFixed(0), (performance.now() - t5).toFixed(0))
  }
  db.close(); rmSync(file, { force: true })
}
