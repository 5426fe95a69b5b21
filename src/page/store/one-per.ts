/**
 * Makes what belongs to a host or a session when it is first asked for, and answers the same from then on. The owner is
 * the first argument unless `ownerOf` picks another.
 */
export function onePer<Arguments extends [object, ...unknown[]], Kept>(
  create: (...given: Arguments) => Kept,
  ownerOf: (...given: Arguments) => object = (...[first]) => first,
): (...given: Arguments) => Kept {
  const known = new WeakMap<object, { kept: Kept }>();
  return (...given) => {
    const owner = ownerOf(...given);
    let entry = known.get(owner);
    if (!entry) {
      entry = { kept: create(...given) };
      known.set(owner, entry);
    }
    return entry.kept;
  };
}
