/*
 * Answers how the person decided about one hook of a snapshot, from a JSON file of stored
 * decisions below a root folder. A hook that the snapshot lacks is turned away before the file is
 * touched; otherwise the whole file is read again at each call, with no cache, and looked up by a
 * digest of folder and declaration. One invalid record makes the whole file count as unreadable,
 * so the answer is then "unavailable" and never rests on a part of the decisions.
 */
import { lstatSync } from "node:fs";
import { join } from "node:path";
import { asRecord, str } from "../../shared/text/json-values.ts";
import { parseUntrustedJson } from "../files/untrusted-json.ts";
import { digest } from "./digests.ts";
import type { LifecycleHookDefinition, LifecycleHookSnapshot } from "./discovery.ts";
import { readHookFile } from "./hook-files.ts";

const TRUST_VERSION = 1;
const MAX_TRUST_BYTES = 1024 * 1024;
const MAX_TRUST_RECORDS = 1024;
const MAX_HOOK_ID_LENGTH = 8192;
const HASH = /^[0-9a-f]{64}$/;

/** A permanent decision about one version of a hook in one folder. */
interface HookTrustRecord {
  workspaceIdentity: string;
  declarationDigest: string;
  hookId: string;
  state: "trusted" | "revoked";
}

/** "stale": the decision was about another version of the hook. */
type HookTrustState = "trusted" | "revoked" | "stale" | "pending" | "unavailable";

export const hookTrustFile = (root: string) => join(root, "plugin-hook-trust.json");

/**
 * The zero character keeps the parts apart: "a" with "bc" and "ab" with "c" give different
 * digests.
 */
export const hookTrustKey = (workspaceIdentity: string, declarationDigest: string) =>
  digest(`${workspaceIdentity}\0${declarationDigest}`);

export function evaluateHookTrust(
  { workspaceIdentity, hooks }: LifecycleHookSnapshot,
  { id, declarationDigest }: LifecycleHookDefinition,
  root: string,
): HookTrustState {
  const isKnown = hooks.some((hook) => hook.id === id && hook.declarationDigest === declarationDigest);
  if (!HASH.test(workspaceIdentity) || !isKnown) return "unavailable";
  const records = readTrust(root);
  if (!records) return "unavailable";
  const decided = records.get(hookTrustKey(workspaceIdentity, declarationDigest));
  if (decided) return decided.state;
  // The exact key was not found, so a record with the same folder and hook must belong to another
  // declaration.
  const isStale = [...records.values()].some(
    (record) => record.workspaceIdentity === workspaceIdentity && record.hookId === id,
  );
  return isStale ? "stale" : "pending";
}

/** By key; null when a file can't be read completely. */
function readTrust(root: string): Map<string, HookTrustRecord> | null {
  const file = hookTrustFile(root);
  try {
    // No file means no decisions yet, so hooks are "pending". A link whose target is gone still
    // counts as a file here.
    if (!lstatSync(file, { throwIfNoEntry: false })) return new Map();
    const trust = asRecord(parseUntrustedJson(readHookFile(file, MAX_TRUST_BYTES).toString("utf8")));
    const stored = asRecord(trust?.records);
    if (trust?.version !== TRUST_VERSION || !stored) return null;
    const records = new Map<string, HookTrustRecord>();
    for (const [key, value] of Object.entries(stored)) {
      const record = readRecord(value);
      // The key is computed again from the content, so a record stored under a key that isn't its
      // own invalidates the file.
      if (!record || key !== hookTrustKey(record.workspaceIdentity, record.declarationDigest)) return null;
      records.set(key, record);
    }
    // 1024 records still pass; with 1025 the whole file is refused.
    return records.size <= MAX_TRUST_RECORDS ? records : null;
  } catch {
    return null;
  }
}

function readRecord(value: unknown): HookTrustRecord | null {
  const record = asRecord(value);
  const { hookId, state } = record ?? {};
  const [workspaceIdentity, declarationDigest] = [
    str(record?.workspaceIdentity),
    str(record?.declarationDigest),
  ];
  if (!HASH.test(workspaceIdentity) || !HASH.test(declarationDigest)) return null;
  if (typeof hookId !== "string" || hookId.length > MAX_HOOK_ID_LENGTH) return null;
  if (state !== "trusted" && state !== "revoked") return null;
  return { workspaceIdentity, declarationDigest, hookId, state };
}
