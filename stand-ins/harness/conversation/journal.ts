import { appendFileSync } from "node:fs";
import type { JsonRecord } from "../../../src/shared/text/json-values.ts";

/** Where this process tells what it does. */
interface JournalPlaces {
  /** Everything, as JSON lines: for tests, which read it instead of spying on the channel. */
  records?: string | undefined;
  /** One short line an event, for a person: in a file, and on standard error. */
  lines?: string | undefined;
  aloud: boolean;
}

export interface Journal {
  write(kind: string, detail: JsonRecord): void;
}

export function openJournal({ records, lines, aloud }: JournalPlaces): Journal {
  const append = (file: string, line: string) => appendFileSync(file, `${line}\n`, { mode: 0o600 });
  return {
    write(kind, detail) {
      if (records) append(records, JSON.stringify({ at: Date.now(), kind, ...detail }));
      if (lines) append(lines, shortLine(kind, detail));
      if (aloud) process.stderr.write(`${shortLine(kind, detail)}\n`);
    },
  };
}

/** The environment as it may be kept: only what the protocol sets is shown, all else is merely named. */
export function withoutSecrets(environment: NodeJS.ProcessEnv): JsonRecord {
  return Object.fromEntries(
    Object.entries(environment).map(([name, value]) => {
      const shown = /^(?:HOME|USERPROFILE|PATH|PI_.*|OMP_.*|STANDIN_.*|VORQ_OMP_KEY)$/.test(name);
      return [name, shown ? value : "(hidden)"];
    }),
  );
}

/** Short facts only: what people wrote and what tools said stays out of it. */
function shortLine(kind: string, detail: JsonRecord): string {
  const facts = Object.entries(detail).flatMap(([name, value]) => {
    const short = typeof value === "string" ? value.length <= 200 : typeof value !== "object";
    return short ? [` ${name}=${value}`] : [];
  });
  return `harness ${process.pid} ${kind}${facts.join("")}`;
}
