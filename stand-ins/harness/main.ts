// A small coding agent that speaks the harness protocol: commands on standard input, events on standard output.
import { asRecord, type JsonRecord } from "../../src/shared/text/json-values.ts";
import { reportFault, takeFrame } from "./commands.ts";
import { Conversation } from "./conversation/conversation.ts";
import { openJournal, withoutSecrets } from "./conversation/journal.ts";
import { sendFrame } from "./output.ts";
import { HostRequests, type Session } from "./session.ts";
import { readStart, type Start, StartRefusal } from "./start/start.ts";
import { createCommandGuard } from "./tools/bash.ts";
import { playScript } from "./turn/script.ts";

const VERSION = "omp 17.2.12";
const REFUSED = 64;

const words = process.argv.slice(2);
// Else the agent's own "pkill node" would end it.
process.title = "omp";
if (words.length === 1 && words[0] === "--version") process.stdout.write(`${VERSION}\n`);
else serve(words);

/**
 * Input is listened to before the opening script is awaited, so commands that arrive meanwhile are
 * taken, even ahead of "ready".
 */
async function serve(given: string[]): Promise<void> {
  // The flag counts only as the last argument, and is cut off so that readStart doesn't see it.
  const aloud = given.at(-1) === "--log";
  const args = aloud ? given.slice(0, -1) : given;
  const journal = openJournal({
    records: process.env.STANDIN_LOG,
    lines: process.env.STANDIN_LINES,
    aloud,
  });
  const cwd = process.cwd();
  journal.write("start", { args, cwd, environment: withoutSecrets(process.env) });
  let start: Start;
  try {
    start = readStart(args, process.env, cwd);
  } catch (error) {
    // Only a refusal becomes a message with exit code 64; any other error rejects the promise of
    // serve.
    if (!(error instanceof StartRefusal)) throw error;
    return refuseStart(error.message);
  }
  const session: Session = {
    start,
    journal,
    guard: createCommandGuard(),
    requests: new HostRequests(),
    rules: [],
    conversation: Conversation.create(start.sessionDirectory, cwd),
    model: start.model,
    modelReplaced: new AbortController(),
    hostTools: [],
    steers: [],
    run: undefined,
  };
  process.on("SIGTERM", () => process.exit(0));
  listen(session);
  const opening = process.env.STANDIN_START;
  if (opening) {
    try {
      await playScript(session, opening, new AbortController().signal);
    } catch (error) {
      refuseStart(`STANDIN_START: ${(error as Error).message}`);
    }
  }
  sendFrame({ type: "ready" });
}

/**
 * Ends the process, hence `never`: after the catch in serve, `start` is certain to be set.
 */
function refuseStart(reason: string): never {
  process.stderr.write(`${reason}\n`);
  process.exit(REFUSED);
}

/**
 * A line counts once its newline arrives. After the chunks `{"a":` and `1}\n{"b"`, the second
 * one's `1}` completes `{"a":1}`, which is taken, and `{"b"` stays pending. Pieces are joined only
 * then, so a long line isn't copied again with each chunk.
 */
function listen(session: Session): void {
  let pending: string[] = [];
  // The decoder holds back a character whose bytes are split between two chunks.
  process.stdin.setEncoding("utf8");
  process.stdin.on("data", (chunk: string) => {
    // Lines with pictures arrive in many pieces.
    const [rest = "", ...lines] = chunk.split("\n");
    pending.push(rest);
    for (const next of lines) {
      const line = pending.join("");
      pending = [next];
      if (line.trim() !== "") takeLine(session, line);
    }
  });
  process.stdin.on("end", () => process.exit(0));
}

function takeLine(session: Session, line: string): void {
  let frame: JsonRecord | null = null;
  try {
    frame = asRecord(JSON.parse(line));
  } catch {
    // Reported below, like any other line that isn't a frame.
  }
  // Still null after a failed parse, so both kinds of bad line are reported here and the next line
  // is read as usual.
  if (!frame) {
    reportFault(session, "a line that is no JSON object");
    return;
  }
  session.journal.write("received", { type: frame.type, frame });
  // Not awaited, so a later line can be taken while this command still runs.
  void takeFrame(session, frame);
}
