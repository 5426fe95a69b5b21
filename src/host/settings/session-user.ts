import type { SessionScope, SessionUser } from "../../shared/settings/settings.ts";
import { asRecord } from "../../shared/text/json-values.ts";

const MAX_FIELD = 512;

/** The account in a stored or received record, its known fields alone; null without an e-mail and a name. */
export function sessionUserFrom(value: unknown, maxLength = MAX_FIELD): SessionUser | null {
  const record = asRecord(value);
  const email = textWithin(record?.email, maxLength);
  const name = textWithin(record?.name, maxLength);
  if (!record || email === null || name === null) return null;
  const id = textWithin(record.id, maxLength);
  const organization = scopeFrom(record.organization, maxLength);
  const team = scopeFrom(record.team, maxLength);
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

function scopeFrom(value: unknown, maxLength: number): SessionScope | null {
  const record = asRecord(value);
  const id = textWithin(record?.id, maxLength);
  const name = textWithin(record?.name, maxLength);
  return id && name !== null ? { id, name } : null;
}

const sameScope = (one: SessionScope | undefined, other: SessionScope | undefined) =>
  one?.id === other?.id && one?.name === other?.name;

/** The text itself, or null for anything else and for one that is too long. */
export const textWithin = (value: unknown, maxLength: number): string | null =>
  typeof value === "string" && value.length <= maxLength ? value : null;
