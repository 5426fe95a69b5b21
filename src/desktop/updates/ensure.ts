/** Whatever the network says is refused unless it is just what was expected. */
export function ensure(condition: boolean, message: string): asserts condition {
  if (!condition) throw new Error(message);
}
