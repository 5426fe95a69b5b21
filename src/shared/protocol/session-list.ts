import type { SessionMeta } from "./agent-events.ts";

/** The difference between two lists of sessions. A list may have thousands of rows, of which usually one changes. */
export interface SessionListChange {
  /** New and changed rows with their positions in the new list, in ascending order. */
  placed: [place: number, row: SessionMeta][];
  gone: string[];
}

export function listChange(before: readonly SessionMeta[], after: readonly SessionMeta[]): SessionListChange {
  // Mostly the latest sessions change, and the long rest below them is the same.
  let same = 0;
  while (same < before.length && same < after.length && before.at(-1 - same) === after.at(-1 - same)) same++;
  const places = new Map(before.slice(0, before.length - same).map(({ id }, place) => [id, place]));
  const placed: SessionListChange["placed"] = [];
  let last = -1;
  for (const [place, row] of after.slice(0, after.length - same).entries()) {
    const known = places.get(row.id) ?? -1;
    places.delete(row.id);
    if (known > last && isSame(before[known], row)) last = known;
    else placed.push([place, row]);
  }
  return { placed, gone: [...places.keys()] };
}

/** The list after the change; rows that did not change are the same objects. */
export function changedList(before: readonly SessionMeta[], { placed, gone }: SessionListChange) {
  const replaced = new Set([...gone, ...placed.map(([, { id }]) => id)]);
  const rows = before.filter(({ id }) => !replaced.has(id));
  const list: SessionMeta[] = [];
  let next = 0;
  for (const [place, row] of placed) {
    while (list.length < place) list.push(rows[next++] as SessionMeta);
    list.push(row);
  }
  return [...list, ...rows.slice(next)];
}

function isSame(one: SessionMeta | undefined, other: SessionMeta): boolean {
  if (!one || one === other) return one === other;
  const keys = Object.keys(other) as (keyof SessionMeta)[];
  // Lists of ids are compared by their text.
  const isEqual = (key: keyof SessionMeta) =>
    one[key] === other[key] || (Array.isArray(one[key]) && String(one[key]) === String(other[key]));
  return keys.length === Object.keys(one).length && keys.every(isEqual);
}
