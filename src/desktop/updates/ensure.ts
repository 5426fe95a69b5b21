/** Everything from the network is refused unless it is exactly what was expected. */
export function ensure(condition: boolean, message: string): asserts condition {
  if (!condition) throw new Error(message);
}
