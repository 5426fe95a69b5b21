/** One measured figure. Most are ratios of two things measured in the same run, since machines are noisy. */
export interface Figure {
  name: string;
  /** "<=" or ">=" and the number to hold, as in "<=1.5". */
  goal: `${"<=" | ">="}${number}`;
  measure(): number | Promise<number>;
}

/** The median time of `run` in milliseconds, after one run that does not count. */
export async function medianTime(runs: number, run: () => unknown): Promise<number> {
  await run();
  const times: number[] = [];
  for (let round = 0; round < runs; round++) {
    const start = performance.now();
    await run();
    times.push(performance.now() - start);
  }
  times.sort((a, b) => a - b);
  return times[Math.floor(runs / 2)] ?? Number.NaN;
}
