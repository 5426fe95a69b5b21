/** Numbers below the given one that look random, and are the same in each run. */
export function seeded(state: number): (below: number) => number {
  let seed = state;
  return (below) => {
    seed = (Math.imul(seed, 1_103_515_245) + 12_345) & 0x7fffffff;
    return Math.floor((seed / 0x80000000) * below);
  };
}
