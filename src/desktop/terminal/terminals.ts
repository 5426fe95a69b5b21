/*
 * Starts shells for the main window's page and passes keys, sizes, output and ends between page
 * and program. A spawn request goes through start, which finds the command, runs it in a
 * pseudo-terminal and enters it in the map of open terminals. Later messages reach a terminal by
 * its id, if the page owns it. Entries leave the map when the program ends, the page kills it or
 * leaves, its remote connection is lost, or the subsystem is disposed of.
 */
import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { CLOUD_FOLDER } from "../../shared/places/place.ts";
import { TERMINAL_LIMIT, type TerminalSpawned } from "../../shared/protocol/page-bridge-api.ts";
import { isRemoteCwd } from "../../shared/sessions/remote-target.ts";
import { asRecord, asString, type JsonRecord } from "../../shared/text/json-values.ts";
import type { Page, Sender } from "../../shell/contract.ts";
import type { Desktop } from "../desktop.ts";
import { localTerminal, type ShellCommand } from "./local-terminal.ts";
import type { RemoteTerminal, RemoteTerminals } from "./remote-terminal.ts";
import { Terminal } from "./terminal.ts";

const MAX_COLUMNS = 2000;
const MAX_ROWS = 1000;
/**
 * The longest that dispose waits for programs to end; the longer limit holds while clean-ups on
 * other machines are running.
 */
const SETTLE_MS = 1000;
const REMOTE_SETTLE_MS = 6000;

interface OpenTerminal {
  terminal: Terminal;
  owner: Page;
  /**
   * Undefined for a local shell, so a lost connection does not end it.
   */
  workspaceId: string | undefined;
  cleanUp(): void;
}

const channel = (name: string) => `vorq:terminal/${name}`;

/** The person's shells. Each belongs to the document that opened it, and ends with it. */
export function terminals(
  { shell, mainWindow }: Pick<Desktop, "shell" | "mainWindow">,
  remoteShells?: RemoteTerminals,
): Subsystem {
  const open = new Map<string, OpenTerminal>();
  // Kept apart from the open terminals, because a clean-up may still run after its terminal has
  // left the map, and dispose has to wait for it.
  const cleanUps = new Set<Promise<unknown>>();
  /** Identifies the document that a page shows at present. */
  const documents = new WeakMap<object, object>();
  let facility: Promise<typeof import("@lydell/node-pty")> | undefined;
  let lastId = 0;
  let disposed = false;

  // An unknown id does nothing. The program's end is still reported to the page later, and its own
  // delete and cleanUp then have no effect.
  const kill = (id: string) => {
    const found = open.get(id);
    open.delete(id);
    found?.cleanUp();
    found?.terminal.kill();
  };
  const killAll = (isMeant: (terminal: OpenTerminal) => boolean) => {
    // Goes through a copy, since kill takes entries out of the map.
    for (const [id, terminal] of [...open]) if (isMeant(terminal)) kill(id);
  };

  const start = async (page: Page, request: JsonRecord): Promise<TerminalSpawned | null> => {
    // Serves as a mark for the document: starts from the same one share it, and leave removes it.
    // A start that has waited compares it to learn whether its document is still there.
    const document = documents.get(page) ?? {};
    documents.set(page, document);
    facility ??= import("@lydell/node-pty");
    const { spawn } = await facility;
    // Checked before the command is looked up, so that a bad size opens nothing on another
    // machine.
    const size = readSize(request);
    if (!size) return null;
    const cwd = asString(request.cwd) ?? undefined;
    const command = await shellFor(cwd, remoteShells);
    // The page may be gone, or show another document.
    if (disposed || page.destroyed || documents.get(page) !== document) return null;
    // Counted after the last wait. Nothing from here to open.set gives way to another start, so
    // requests made together cannot all pass on the same count.
    if ([...open.values()].filter(({ owner }) => owner === page).length >= TERMINAL_LIMIT) return null;

    const { program, words, folder, environment } = command;
    const remote = "remote" in command ? command : undefined;
    const pty = spawn(program, words, {
      ...{ name: "xterm-256color", cols: size.columns, rows: size.rows },
      ...{ cwd: folder, env: environment },
    });
    const id = `terminal-${++lastId}`;
    const tell = (name: string, message: object) => {
      if (!page.destroyed) page.send(channel(name), { id, ...message });
    };
    const cleanUp = once(() => {
      // A failure is logged and ends here, so that dispose can wait for this promise without being
      // rejected by it.
      const done = remote?.cleanUp?.().catch((error) => {
        console.error("[desktop] could not clean up a remote terminal:", error);
      });
      if (!done) return;
      cleanUps.add(done);
      void done.then(() => cleanUps.delete(done));
    });
    const terminal = new Terminal(pty, {
      output: (data) => tell("data", { data }),
      // The terminal sends its remaining output before it calls this, so the page gets "exit"
      // after the last "data".
      end(result) {
        open.delete(id);
        cleanUp();
        tell("exit", result);
      },
    });
    open.set(id, { terminal, owner: page, workspaceId: remote?.remote.workspaceId, cleanUp });
    return {
      ...{ id, pid: terminal.pid, shell: program },
      cwd: remote && cwd ? cwd : folder,
      ...(remote && { remote: remote.remote }),
    };
  };

  /** Handles a page's message about one of its own terminals; messages about others are ignored. */
  const listen = (name: string, act: (terminal: Terminal, message: JsonRecord, id: string) => void) =>
    shell.channels.listen(channel(name), ({ page }: Sender, value) => {
      const message = asRecord(value);
      const id = asString(message?.id);
      const found = id === null ? undefined : open.get(id);
      if (message && id && found?.owner === page) act(found.terminal, message, id);
    });

  const ends = [
    shell.channels.handle(channel("spawn"), async ({ page }, value) => {
      if (page !== mainWindow()?.page) return null;
      try {
        // The await is needed: without it a rejected start would pass by the catch, and the page
        // would get an error instead of null.
        return await start(page, asRecord(value) ?? {});
      } catch (error) {
        console.error("[desktop] could not start a terminal:", error);
        return null;
      }
    }),
    listen("write", (terminal, { data }) => {
      if (typeof data === "string") terminal.write(data);
    }),
    listen("resize", (terminal, message) => {
      // The limits are those of spawn; a size outside them leaves the terminal as it is.
      const size = readSize(message);
      if (size) terminal.resize(size.columns, size.rows);
    }),
    listen("ack", (terminal, { bytes }) => {
      // The number is subtracted from the undrawn output. A negative one would raise that count
      // and hold output back; NaN would spoil it, and the program would no longer be held.
      if (typeof bytes === "number" && Number.isFinite(bytes) && bytes > 0) terminal.drawn(bytes);
    }),
    listen("kill", (_terminal, _message, id) => kill(id)),
    remoteShells?.onDisconnect((lost) => killAll(({ workspaceId }) => workspaceId === lost)),
  ];

  return {
    leave(page) {
      // Also stops starts that are still waiting, as their mark no longer matches.
      documents.delete(page);
      killAll(({ owner }) => owner === page);
    },
    async dispose() {
      // Set first, so that a start still waiting gives up instead of opening a program that nobody
      // would end.
      disposed = true;
      for (const end of ends) end?.();
      // Gathered before killAll, which empties the map.
      const ended = [...open.values()].map(({ terminal }) => terminal.ended);
      killAll(() => true);
      // Read after killAll, because that is what begins the clean-ups.
      const limit = cleanUps.size > 0 ? REMOTE_SETTLE_MS : SETTLE_MS;
      await within(limit, Promise.all([...ended, ...cleanUps]));
    },
  };
}

/**
 * What is thrown or rejected here ends in the spawn handler, which logs it and answers null.
 */
async function shellFor(
  cwd: string | undefined,
  remoteShells: RemoteTerminals | undefined,
): Promise<ShellCommand | RemoteTerminal> {
  if (cwd === CLOUD_FOLDER) {
    throw new Error("Cloud terminals are not supported by the local terminal host.");
  }
  if (!isRemoteCwd(cwd)) return localTerminal(cwd);
  if (!remoteShells) throw new Error("Reconnect the remote workspace before opening a terminal.");
  return remoteShells.open(cwd);
}

/**
 * Cuts fractions and refuses the whole size if either side is out of range: 90.8 gives 90, but 0.5
 * gives 0 and is refused, like the text "80". A valid side is at least 1, so testing for truth is
 * enough.
 */
function readSize({ cols, rows }: JsonRecord): { columns: number; rows: number } | undefined {
  const whole = (value: unknown, most: number) => {
    const number = typeof value === "number" ? Math.trunc(value) : 0;
    return number >= 1 && number <= most ? number : undefined;
  };
  const columns = whole(cols, MAX_COLUMNS);
  const lines = whole(rows, MAX_ROWS);
  return columns && lines ? { columns, rows: lines } : undefined;
}

function once(act: () => void): () => void {
  let isDone = false;
  return () => {
    if (!isDone) act();
    isDone = true;
  };
}

/**
 * Returns when the work is done or the time is up, whichever is first; the work itself is not
 * stopped.
 */
async function within(ms: number, work: Promise<unknown>): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, ms);
  });
  await Promise.race([work, limit]);
  // A timer left over would keep the process alive until it ran out.
  clearTimeout(timer);
}
