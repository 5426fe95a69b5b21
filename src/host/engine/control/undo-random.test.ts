import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, expect, test } from "vitest";
import { captureCheckpoint, moveCheckpoints } from "../../git/checkpoints/checkpoint-capture.ts";
import { git } from "../../git/git.fixture.ts";
import { seeded } from "../chance.fixture.ts";
import type { ScriptedChild } from "../scripted-child.fixture.ts";
import { TestEngine } from "../test-engine.fixture.ts";

let host: TestEngine;
afterEach(() => host.close());

const FILES = ["a", "b", "c", "d", "e", "f"];
/** File times are coarse: wait this long before the next change. */
const MOMENT = 30;

/** What happened in a turn, noted by the test itself. */
interface Remembered {
  before: Record<string, string | undefined>;
  /** Files that the agent wrote. */
  written: Set<string>;
  ranCommand: boolean;
  /** Files that the person changed last, during the turn or after it. */
  mine: Set<string>;
  mineSince: Set<string>;
  /** Files that the person changed during the turn, also if the agent wrote them after that. */
  mineOnce: Set<string>;
  isUndone?: true;
}

test.each([1, 2, 3])("an undo takes the agent's work back and nobody else's (%i)", async (seed) => {
  const random = seeded(seed);
  host = new TestEngine({}, { captureCheckpoint, moveCheckpoints });
  git(host.cwd, "init", "--quiet");
  const place = (name: string) => join(host.cwd, name);
  const present = () =>
    Object.fromEntries(
      FILES.map((name) => [name, existsSync(place(name)) ? readFileSync(place(name), "utf8") : undefined]),
    );
  let texts = 0;
  /** Writes a new text into some file, or deletes it. */
  const change = (who: string): string => {
    const name = FILES[random(FILES.length)] ?? "";
    if (random(5) === 0) rmSync(place(name), { force: true });
    else writeFileSync(place(name), `${who} ${++texts}\n`);
    return name;
  };
  const log: string[] = [];
  let turns: Remembered[] = [];
  let id = "";
  const myTurn = (during?: Remembered) => {
    const name = change("mine");
    log.push(`I change ${name}${during ? " meanwhile" : ""}`);
    const last = turns.at(-1);
    (during?.mine ?? last?.mineSince)?.add(name);
    during?.mineOnce.add(name);
  };

  const agentTurn = async () => {
    const turn: Remembered = {
      ...{ before: present(), written: new Set(), ranCommand: false, mine: new Set(), mineSince: new Set() },
      mineOnce: new Set(),
    };
    let child: ScriptedChild;
    if (id) child = await host.followUp(id, { turnIndex: turns.length });
    else ({ id, child } = await host.start({ turnIndex: 0 }));
    log.push(`turn ${turns.length}`);
    turns.push(turn);
    for (let step = 0; step < 1 + random(4); step++) {
      await pause(MOMENT);
      if (random(2) === 0) {
        myTurn(turn);
        continue;
      }
      const toolName = random(3) === 0 ? "bash" : "write";
      const call = { toolCallId: `${++texts}`, toolName };
      child.say("", { ends: false });
      const name = change("agent");
      log.push(`${toolName} changes ${name}`);
      turn.written.add(name);
      turn.mine.delete(name);
      if (toolName === "bash") turn.ranCommand = true;
      const args = toolName === "write" ? { path: name } : {};
      child.write(
        { type: "tool_execution_start", ...call, args },
        { type: "tool_execution_end", ...call, result: {}, isError: false },
      );
    }
    await pause(MOMENT);
    const after = present();
    for (const name of FILES.filter((file) => after[file] === turn.before[file])) {
      turn.written.delete(name);
      turn.mine.delete(name);
    }
    child.say("done");
    const isEnded = () => host.services.turns.read(id).get(turns.length - 1)?.endCommit !== undefined;
    // Sometimes the person's next change comes before the snapshot of the turn's end is taken. It must survive an
    // undo all the same.
    if (turn.ranCommand || random(2) === 0) await expect.poll(isEnded, { interval: 5 }).toBe(true);
  };

  const undo = async () => {
    const done = turns.findLastIndex(({ isUndone }) => isUndone) + 1;
    if (done === turns.length) return;
    const first = done + random(turns.length - done);
    const now = present();
    const since = turns.slice(first);
    const preview = await host.engine.planTurnRestore(id, first);
    const named = [...(preview.changedSince ?? []), ...(preview.besideCommand ?? [])];
    await host.engine.restoreTurn(id, first);
    log.push(`undo ${first}`);
    const told = `${log.join("\n")}\n${JSON.stringify(preview)}`;
    const after = present();
    for (const name of FILES) {
      const isWritten = since.some(({ written }) => written.has(name));
      // The person changed it during a command, which may have written it too.
      const mayBeIn = ({ ranCommand, mine }: Remembered) => ranCommand && mine.has(name);
      const mayBe = since.some(mayBeIn);
      const isDeletedByMe = now[name] === undefined && !isWritten;
      if (!isDeletedByMe || !mayBe) {
        // What the person had done before the agent got to the file stays.
        const first = since.find((turn) => turn.written.has(name) || mayBeIn(turn));
        const wanted = first ? first.before[name] : now[name];
        expect(after[name], `${name} after ${told}`).toBe(wanted);
      }
      const isLost = now[name]?.startsWith("mine") && after[name] !== now[name];
      const isMine = since.some(({ mineOnce, mineSince }) => mineOnce.has(name) || mineSince.has(name));
      if (isLost) expect(named, `${name} is named by ${told}`).toContain(name);
      if (!isMine)
        expect(preview.changedSince ?? [], `${name} is nobody else's in ${told}`).not.toContain(name);
    }
    for (const turn of since) turn.isUndone = true;
  };

  const goBack = async () => {
    const first = 1 + random(turns.length - 1);
    log.push(`go back to ${first}, with the files as they are`);
    id = (await host.engine.rewindTurn(id, first, false)).sessionId ?? "";
    const gone = turns.slice(first);
    turns = turns.slice(0, first);
    const last = turns.at(-1);
    for (const { written, mine, mineSince, mineOnce, ranCommand, isUndone } of gone) {
      for (const name of [...mineOnce, ...mineSince]) last?.mineSince.add(name);
      // What was taken back is no longer the agent's.
      if (isUndone) continue;
      for (const name of written) last?.written.add(name);
      // The turn before takes over the files that the command may have written.
      if (ranCommand) for (const name of mine) last?.written.add(name);
    }
  };

  for (let step = 0; step < 14; step++) {
    const what = turns.length < 2 ? 0 : random(10);
    if (what < 5) await agentTurn();
    else if (what < 7) myTurn();
    else if (what < 9) await undo();
    else await goBack();
  }
  await undo();
});
