import { existsSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { t } from "../../../../shared/language/ui-language.ts";
import { isSubagentRunTerminal } from "../../../../shared/prompts/subagent-names.ts";
import type { SubagentRun } from "../../../../shared/subagents/subagent-run.ts";
import { errorMessage } from "../../../../shared/text/error-message.ts";
import { asArray, asRecord, parseJson } from "../../../../shared/text/json-values.ts";
import { log } from "../../../diagnostics/log.ts";
import { fileStamp } from "../../../files/file-stamp.ts";
import { writePrivateFile } from "../../../files/private-file.ts";
import { withJsonFileLock } from "../../../state/json-file.ts";
import { storeRoot } from "../../../state/state-directory.ts";
import { readSubagentText, subagentDirectory } from "../../storage.ts";
import { type OwnerTest, subagentOwnerAlive } from "./owner-alive.ts";
import { isRunRecord } from "./run-record.ts";

const MAX_RUN_BYTES = 4_194_304;
const RUN_ID = /^[A-Za-z0-9][A-Za-z0-9_-]{0,127}$/;
const RUN_FILE = /^([A-Za-z0-9][A-Za-z0-9_-]{0,127})\.json$/;
/** File systems store times in steps, so two changes within one step can't be told apart. */
const CLOCK_STEP_MS = 50;
/** The list of settled runs is written anew when so many are not in it. */
const SETTLED_AT_ONCE = 50;
const SETTLED_FILE = ".settled";

/**
 * The runs that are over for good, by id, each with its file's stamp and its parent. Without this list every start
 * would read all runs ever made.
 */
type SettledRuns = Record<string, readonly [stamp: string, parentSessionId: string]>;

/**
 * The records of all runs, one file each, shared by all processes that use the state folder. Returned records are
 * shared too: copy them before a change.
 */
export class SubagentRunStore {
  readonly #root: string | undefined;
  /** The records that were last read, kept while memory allows. */
  readonly #read = new Map<string, { stamp: string; run: WeakRef<SubagentRun> }>();
  /**
   * The parent of each run, so that one parent's runs are found without reading all files. Only the process that runs
   * a session changes it.
   */
  readonly #parents = new Map<string, string>();

  constructor(root?: string) {
    this.#root = root;
  }

  storageRoot(): string {
    return this.#root ?? storeRoot();
  }

  create(run: SubagentRun): void {
    this.#locked(() => {
      if (existsSync(this.#file(run.id))) {
        throw new Error(
          t(`A execução de subagente ${run.id} já existe.`, `Subagent run ${run.id} already exists.`),
        );
      }
      this.#write(run);
    });
  }

  /** Stores a run that continues the conversation of a completed one. Throws if another run already does. */
  createContinuation(run: SubagentRun): void {
    this.#locked(() => {
      const previous = this.read(run.continuation?.previousRunId ?? "");
      if (!previous || !continues(run, previous)) {
        throw new Error(
          t(
            "A execução concluída do subagente não está disponível para retomada.",
            "The completed subagent run is unavailable for resumption.",
          ),
        );
      }
      const successor = this.list().find(
        (other) =>
          other.continuation?.previousRunId === previous.id ||
          (other.childSessionId === previous.childSessionId && !isSubagentRunTerminal(other.status)),
      );
      if (successor) {
        throw new Error(
          t(
            `Este subagente já foi retomado. Use a execução ${successor.id}.`,
            `This child has already been resumed. Use run ${successor.id}.`,
          ),
        );
      }
      if (existsSync(this.#file(run.id))) {
        throw new Error("A subagent continuation cannot replace an existing run.");
      }
      this.#write(run);
    });
  }

  /** Undefined when the run doesn't exist; throws when its record is damaged. */
  read(id: string): SubagentRun | undefined {
    return this.#load(this.#file(id), id);
  }

  /** `change` gets the current record, and returns undefined to leave it unchanged. */
  update(id: string, change: (run: SubagentRun) => SubagentRun | undefined): SubagentRun | undefined {
    return this.#locked(() => {
      const current = this.read(id);
      const next = current && change(current);
      if (!current || !next) return current;
      if (next.id !== current.id || next.parentSessionId !== current.parentSessionId) {
        throw new Error(
          t(
            "Uma transição de subagente não pode alterar o responsável pela execução.",
            "A subagent transition cannot change run ownership.",
          ),
        );
      }
      this.#write(next);
      return next;
    });
  }

  /** All readable runs, or those of one parent, the oldest first. */
  list(parentSessionId?: string): SubagentRun[] {
    const folder = this.#directory();
    const isWanted = (owner: string | undefined) =>
      parentSessionId === undefined || owner === undefined || owner === parentSessionId;
    return readdirSync(folder)
      .flatMap((entry) => {
        const id = RUN_FILE.exec(entry)?.[1];
        return (id && isWanted(this.#parents.get(id)) && this.#loadIfSound(join(folder, entry), id)) || [];
      })
      .filter((run) => isWanted(run.parentSessionId))
      .sort((left, right) => left.createdAt - right.createdAt || left.id.localeCompare(right.id));
  }

  /** Moves the runs that began before `end` to their parent's new id. */
  moveParent(parentSessionId: string, to: string, end: number): void {
    this.#locked(() => {
      for (const run of this.list(parentSessionId)) {
        if (run.createdAt >= end) continue;
        const { id, deliveredAt = 0 } = run.delivery;
        // The parent's new conversation no longer contains results delivered after `end`, so they are delivered
        // again.
        const delivery = deliveredAt >= end ? ({ id, state: "pending" } as const) : run.delivery;
        this.#write({ ...run, parentSessionId: to, delivery });
      }
    });
  }

  deleteParent(parentSessionId: string): void {
    this.#locked(() => {
      for (const { id } of this.list(parentSessionId)) {
        rmSync(this.#file(id), { force: true });
        this.#read.delete(id);
      }
    });
  }

  /** Ends the runs of processes that are gone, and releases the results that they were delivering. */
  recover(isAlive: OwnerTest = subagentOwnerAlive): SubagentRun[] {
    return this.#locked(() => {
      const folder = this.#directory();
      const before = readSettled(join(folder, SETTLED_FILE));
      const settled: SettledRuns = {};
      let added = 0;
      const recovered = readdirSync(folder).flatMap((entry) => {
        const id = RUN_FILE.exec(entry)?.[1];
        const file = join(folder, entry);
        const status = id && statSync(file, { bigint: true, throwIfNoEntry: false });
        if (!id || !status) return [];
        const stamp = fileStamp(status);
        const known = before[id];
        if (known?.[0] === stamp) {
          settled[id] = known;
          this.#parents.set(id, known[1]);
          return [];
        }
        const run = this.#loadIfSound(file, id);
        const changed = run && recoveredRun(run, isAlive);
        if (changed) this.#write(changed);
        if (!run || changed || !isSettled(run)) return changed ?? [];
        settled[id] = [stamp, run.parentSessionId];
        added += 1;
        return [];
      });
      if (added >= SETTLED_AT_ONCE) writeSettled(join(folder, SETTLED_FILE), settled);
      return recovered;
    });
  }

  #load(file: string, id: string): SubagentRun | undefined {
    const status = statSync(file, { bigint: true, throwIfNoEntry: false });
    if (!status) {
      this.#read.delete(id);
      return undefined;
    }
    const stamp = fileStamp(status);
    const known = this.#read.get(id);
    const remembered = known?.stamp === stamp ? known.run.deref() : undefined;
    if (remembered) return remembered;
    const run = parseJson(readSubagentText(file, MAX_RUN_BYTES));
    if (!isRunRecord(run, id)) {
      throw new Error(
        t(`A execução salva do subagente ${id} é inválida.`, `Invalid persisted subagent run ${id}.`),
      );
    }
    this.#parents.set(id, run.parentSessionId);
    if (Date.now() - Number(status.ctimeMs) > CLOCK_STEP_MS) {
      this.#read.set(id, { stamp, run: new WeakRef(run) });
    }
    return run;
  }

  #loadIfSound(file: string, id: string): SubagentRun | undefined {
    try {
      return this.#load(file, id);
    } catch {
      // One damaged record must not hide the others. `read` reports it.
      return undefined;
    }
  }

  #directory(): string {
    return subagentDirectory(this.#root, "subagent-runs", true);
  }

  #file(id: string): string {
    if (RUN_ID.test(id)) return join(this.#directory(), `${id}.json`);
    throw new Error(t("ID de execução de subagente inválido.", "Invalid subagent run ID."));
  }

  #locked<T>(operation: () => T extends PromiseLike<unknown> ? never : T): T {
    return withJsonFileLock(join(this.#directory(), ".runs"), operation);
  }

  #write(run: SubagentRun): void {
    const text = `${JSON.stringify(run)}\n`;
    if (Buffer.byteLength(text) > MAX_RUN_BYTES) {
      throw new Error(
        t("O registro de execução do subagente excede 4 MiB.", "The subagent run record exceeds 4 MiB."),
      );
    }
    this.#read.delete(run.id);
    this.#parents.set(run.id, run.parentSessionId);
    writePrivateFile(this.#file(run.id), text);
  }
}

function continues(run: SubagentRun, previous: SubagentRun): boolean {
  const { continuation, childSessionId, parentSessionId } = run;
  return (
    previous.parentSessionId === parentSessionId &&
    previous.status === "completed" &&
    previous.childSessionId !== undefined &&
    previous.childSessionId === childSessionId &&
    continuation?.rootRunId === (previous.continuation?.rootRunId ?? previous.id) &&
    continuation.generation === (previous.continuation?.generation ?? 0) + 1
  );
}

/** Whether nothing is left to recover, whichever processes end. */
const isSettled = ({ status, delivery }: SubagentRun) =>
  isSubagentRunTerminal(status) && delivery.state !== "delivering";

function readSettled(file: string): SettledRuns {
  try {
    const runs = Object.entries(asRecord(parseJson(readFileSync(file, "utf8"))) ?? {});
    const isEntry = (entry: unknown) => asArray(entry)?.every((part) => typeof part === "string");
    return Object.fromEntries(runs.filter(([, entry]) => isEntry(entry))) as SettledRuns;
  } catch {
    return {};
  }
}

/** On a full disk the next start reads the runs again. */
function writeSettled(file: string, settled: SettledRuns): void {
  try {
    writePrivateFile(file, JSON.stringify(settled));
  } catch (error) {
    log("subagents", "Could not note the settled runs:", errorMessage(error));
  }
}

export const ownerExited = () =>
  t(
    "O processo responsável por este subagente encerrou antes da conclusão.",
    "The process owning this child exited before it finished.",
  );

function recoveredRun(run: SubagentRun, isAlive: OwnerTest): SubagentRun | undefined {
  const { delivery } = run;
  const updatedAt = Date.now();
  if (isSubagentRunTerminal(run.status)) {
    const isClaimed = delivery.state === "delivering";
    const isHeld = () =>
      isAlive(delivery.ownerPid ?? run.ownerPid, delivery.ownerId ?? run.ownerId, run.updatedAt);
    if (!isClaimed || isHeld()) return undefined;
    return { ...run, updatedAt, delivery: { ...delivery, state: "pending" } };
  }
  if (isAlive(run.ownerPid, run.ownerId, run.createdAt)) return undefined;
  return {
    ...run,
    status: "interrupted",
    updatedAt,
    finishedAt: updatedAt,
    error: ownerExited(),
    delivery: { ...delivery, state: "suppressed" },
  };
}
