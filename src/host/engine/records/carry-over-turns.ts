import { errorMessage } from "../../../shared/text/error-message.ts";
import { asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { scrubRegistryRawField, storedSessions } from "../../sessions/registry-store.ts";
import { readTurnRecord, type TurnLog } from "./turn-log.ts";
import type { TurnRecord, TurnRecords } from "./turn-records.ts";

const MODES = "ompTurnModes";
const PROMPTS = "ompTurnDisplayPrompts";
const CHECKPOINTS = "vorqTurnCheckpoints";

/** Older lists of sessions contain the records of all turns: moves them to one file for each session. */
export function carryOverTurns(turns: TurnLog): void {
  const sessions = Object.entries(storedSessions() ?? {}).map(
    ([id, stored]) => [id, asRecord(stored)] as const,
  );
  const before = sessions.filter(([, raw]) => raw && (MODES in raw || PROMPTS in raw || CHECKPOINTS in raw));
  if (before.length === 0) return;
  try {
    for (const [id, raw] of before) if (raw) carryOver(turns, id, recordsOf(raw));
  } catch (error) {
    // The records stay in the list, and the next start tries again.
    log("turns", "could not carry over the records of turns:", errorMessage(error));
    return;
  }
  for (const key of [MODES, PROMPTS, CHECKPOINTS]) scrubRegistryRawField(key);
}

/** Adds the records that the session's file lacks; an older program may have been used again for a while. */
function carryOver(turns: TurnLog, id: string, stored: TurnRecords): void {
  const known = turns.read(id);
  const lacking = [...stored].filter(([turn]) => !known.has(turn) || known.get(turn)?.unsent !== undefined);
  if (lacking.length === 0 && turns.has(id)) return;
  const all = [...known, ...lacking].sort(([left], [right]) => left - right);
  turns.replace(id, new Map(all));
}

function recordsOf(raw: JsonRecord): Map<number, TurnRecord> {
  const stored = new Map<number, JsonRecord>();
  const add = (key: string, recordOf: (value: unknown) => JsonRecord | null) => {
    for (const [name, value] of Object.entries(asRecord(raw[key]) ?? {})) {
      if (/^(?:0|[1-9]\d{0,8})$/.test(name)) {
        stored.set(Number(name), { ...stored.get(Number(name)), ...recordOf(value) });
      }
    }
  };
  add(MODES, (mode) => ({ mode }));
  add(PROMPTS, (display) => ({ display }));
  add(CHECKPOINTS, asRecord);
  const turns = [...stored].sort(([left], [right]) => left - right);
  return new Map(turns.map(([turn, record]) => [turn, readTurnRecord(record)]));
}
