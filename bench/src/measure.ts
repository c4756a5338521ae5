/**
 * Prints a measure beside the raw cost of the same work, taken in the same run: on a slower machine both grow, and the
 * ratio says whether the program has become slower.
 */
export const measure = (name: string, { value, unit, raw }: { value: number; unit: string; raw: number }): void => {
  console.log(`measure ${name} ${round(value)} ${unit} raw ${round(raw)} ratio ${round(value / raw)}`)
}

const round = (value: number) => Number(value.toPrecision(3))

export const median = (values: number[]): number => values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN

/** How long the work takes, in milliseconds: the median of so many runs, after a few that don't count. */
export const medianTime = async (runs: number, work: () => Promise<unknown>): Promise<number> => {
  const times: number[] = []
  for (let run = -Math.ceil(runs / 10); run < runs; run++) {
    const start = performance.now()
    await work()
    if (run >= 0) times.push(performance.now() - start)
  }
  return median(times)
}
