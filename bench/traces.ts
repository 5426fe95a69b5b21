import { redactExecutionTraceContent } from "../src/host/traces/redaction.ts";
import type { Figure } from "./figure.ts";

// As long as a text may be to get into a trace at all.
const LENGTH = 262_144;

/** How a text starts and what it then repeats: a careless pattern starts over at every letter of it. */
const AWKWARD = [
  ["", "\n"],
  ["", "\r\n \r\t"],
  ["secret=", "\n"],
  ["", "a"],
  ["", "eyJ-"],
  ["", "eyJa."],
  ["http://", "a:"],
  ["", "http://a:a:"],
  ["", "sk--"],
  ["", "secret=\"secret='"],
  ["", "password\n"],
  ["", "basic "],
  ["", "-----BEGIN "],
  ["-----BEGIN PRIVATE KEY-----", "-----END "],
  ["", "x_cookieheader"],
  ["", 'DB_PASSWORD = "hunter2", token: abc\n'],
] as const;

export const figures: Figure[] = [
  {
    name: "harness.redaction-ms",
    goal: "<=20",
    measure() {
      let worst = 0;
      for (const [start, piece] of AWKWARD) {
        const text = (start + piece.repeat(Math.ceil(LENGTH / piece.length))).slice(0, LENGTH);
        worst = Math.max(worst, fastestRun(text));
      }
      return worst;
    },
  },
];

/** In milliseconds. What other runs take longer is what else the machine does. */
function fastestRun(text: string): number {
  const times = Array.from({ length: 12 }, () => {
    const start = performance.now();
    redactExecutionTraceContent(text);
    return performance.now() - start;
  });
  return Math.min(...times);
}
