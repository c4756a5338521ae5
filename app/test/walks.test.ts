import { goWalk, walkFiles } from '@corvessa/testing/walk'
import { describe, test } from 'vitest'

describe.concurrent('the walk that leads to a screen’s pictures gets through', () => {
  test.for([...walkFiles])('%s', async ([, file]) => goWalk(file))
})
