import { redactExecutionTraceContent } from "../src/host/traces/redaction.ts";
import { type Figure, medianTime } from "./figure.ts";

// As long as a text may be to get into a trace at all.
const LENGTH = 262_144;

/** How a text begins and what it then repeats: a careless pattern starts over at every letter of it. */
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
    async measure() {
      let worst = 0;
      for (const [start, piece] of AWKWARD) {
        const text = (start + piece.repeat(Math.ceil(LENGTH / piece.length))).slice(0, LENGTH);
        worst = Math.max(worst, await medianTime(9, () => redactExecutionTraceContent(text)));
      }
      return worst;
    },
  },
];
