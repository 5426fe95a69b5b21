import { appendFileSync } from "node:fs";
import type { JsonRecord } from "../../../src/shared/text/json-values.ts";

/** The places where this process records its activity. */
interface JournalPlaces {
  /** A file for all records as JSON lines, which tests read. */
  records?: string | undefined;
  /** A file for short lines that people can read; with `aloud` they also go to standard error. */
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

/** The environment for the journal: values only for variables of the protocol, and names for all others. */
export function withoutSecrets(environment: NodeJS.ProcessEnv): JsonRecord {
  return Object.fromEntries(
    Object.entries(environment).map(([name, value]) => {
      const shown = /^(?:HOME|USERPROFILE|PATH|PI_.*|OMP_.*|STANDIN_.*|VORQ_OMP_KEY)$/.test(name);
      return [name, shown ? value : "(hidden)"];
    }),
  );
}

/** Only short values, without the texts of people and tools. */
function shortLine(kind: string, detail: JsonRecord): string {
  const facts = Object.entries(detail).flatMap(([name, value]) => {
    const short = typeof value === "string" ? value.length <= 200 : typeof value !== "object";
    return short ? [` ${name}=${value}`] : [];
  });
  return `harness ${process.pid} ${kind}${facts.join("")}`;
}
