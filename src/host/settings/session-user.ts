import type { SessionScope, SessionUser } from "../../shared/settings/settings.ts";
import { asRecord } from "../../shared/text/json-values.ts";

/** The known fields of an account in a stored or received record; null without an e-mail and a name. */
export function sessionUserFrom(value: unknown): SessionUser | null {
  const record = asRecord(value);
  const email = userField(record?.email);
  const name = userField(record?.name);
  if (!record || email === null || name === null) return null;
  const id = userField(record.id);
  const organization = scopeFrom(record.organization);
  const team = scopeFrom(record.team);
  return {
    ...(id && { id }),
    email,
    name,
    ...(organization && { organization }),
    ...(team && { team }),
  };
}

export function sameSessionUser(one: SessionUser | null | undefined, other: SessionUser): boolean {
  return (
    one != null &&
    (one.id ?? "") === (other.id ?? "") &&
    one.email === other.email &&
    one.name === other.name &&
    sameScope(one.organization, other.organization) &&
    sameScope(one.team, other.team)
  );
}

function scopeFrom(value: unknown): SessionScope | null {
  const record = asRecord(value);
  const id = userField(record?.id);
  const name = userField(record?.name);
  return id && name !== null ? { id, name } : null;
}

const sameScope = (one: SessionScope | undefined, other: SessionScope | undefined) =>
  one?.id === other?.id && one?.name === other?.name;

/** A name, address or id of an account; null when it is no text or too long to be stored. */
export const userField = (value: unknown) => textWithin(value, 512);

/** The value if it is a text of at most this length, else null. */
export const textWithin = (value: unknown, maxLength: number): string | null =>
  typeof value === "string" && value.length <= maxLength ? value : null;
