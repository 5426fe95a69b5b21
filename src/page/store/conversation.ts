import { batch } from "@preact/signals";
import type { GitPrep } from "../../shared/git/repo-info.ts";
import { attachmentBlock } from "../../shared/prompts/attachment-block.ts";
import type { AgentIntent, TurnRestorePreview } from "../../shared/protocol/agent-events.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import type { Host } from "../host/bridge.ts";
import { beginRun, showRequest } from "./agent-events.ts";
import { attachFiles } from "./attachments.ts";
import type { Projects } from "./projects.ts";
import { writeReferences, writingOf } from "./references.ts";
import { hasContent, NOTHING_WRITTEN, nextTurnIndex, type Session, type Writing } from "./session.ts";
import type { Sessions } from "./sessions.ts";
import type { Settings } from "./settings.ts";
import type { Turn, TurnRequest } from "./turn.ts";

/** What the person does in a conversation. Failures end in the session's `problem`, texts back in its console. */
export interface Conversation {
  /** Sends what stands in the console: as a turn, into the running one, or after it, as the settings say. */
  send(session: Session, git?: GitPrep): Promise<void>;
  sendText(session: Session, text: string, intent?: AgentIntent): Promise<void>;
  /** Adds files to what is being written. */
  attach(session: Session, files: readonly File[]): Promise<void>;
  stop(session: Session): Promise<void>;
  compact(session: Session): Promise<void>;
  setModel(session: Session, model: string): Promise<void>;
  /** Takes a text that waits for the end of the turn back into the console. */
  takeBack(session: Session, followUp: Writing): void;
  sendNow(session: Session, followUp: Writing): Promise<void>;
  /** Puts a request in place of an earlier one; what came after that one is gone. */
  edit(session: Session, turnIndex: number, writing: Writing, restoreFiles: boolean): Promise<void>;
  /** A second session that shares what came before the request. */
  branch(session: Session, turnIndex: number): Promise<Session | null>;
  previewRestore(session: Session, turnIndex: number): Promise<TurnRestorePreview>;
  /** Answers the files that could not be put back. */
  restore(session: Session, turnIndex: number): Promise<readonly string[]>;
  mark(session: Session, turnIndex: number, title: string): Promise<void>;
}

interface StartOptions {
  git?: GitPrep;
  intent?: AgentIntent;
}

export function createConversation(
  host: Host,
  sessions: Sessions,
  settings: Settings,
  projects: Pick<Projects, "settle">,
  /** Told of every problem, since the person may be looking at another session. */
  failed: (session: Session, problem: string) => void,
  now: () => number = Date.now,
): Conversation {
  const isRunning = (session: Session) => session.status.peek() === "running";
  const modesOf = (session: Session) => ({
    mode: session.mode.peek(),
    permissionMode: session.permissionMode.peek() ?? settings.current.peek().permissionMode,
  });

  const fail = (session: Session, problem: string) => {
    session.problem.value = problem;
    failed(session, problem);
  };

  /** Runs an action; a failure is told in the session and answered with false. */
  const attempt = async (session: Session, act: () => Promise<unknown>): Promise<boolean> => {
    session.problem.value = null;
    try {
      await act();
      return true;
    } catch (error) {
      fail(session, errorMessage(error));
      return false;
    }
  };

  const start = async (session: Session, writing: Writing, options: StartOptions) => {
    const isNew = session.id.peek() === null;
    const request = requestOf(writing);
    const modes = modesOf(session);
    const turnIndex = nextTurnIndex(session);
    const turn = batch(() => {
      if (isNew) sessions.starting.value = [...sessions.starting.peek(), session];
      const shown = showRequest(session, { ...request, turnIndex, mode: modes.mode, at: now() }, now());
      beginRun(session, now());
      return shown;
    });
    session.runsWith = modes;
    const isStarted = await attempt(session, async () => {
      if (isNew) await projects.settle(session);
      const model = isNew ? session.model.peek() || settings.current.peek().model : "";
      const { sessionId } = await host.request("agent/start", {
        draftId: session.draftId,
        ...(!isNew && { sessionId: session.id.peek() ?? "" }),
        cwd: session.folder.peek(),
        ...(await promptOf(host, session.folder.peek(), request)),
        ...(model && { model }),
        ...options,
        ...modes,
        ...(session.history.peek() === "read" && { turnIndex }),
      });
      if (session.id.peek() !== sessionId) sessions.name(session, sessionId);
    });
    if (isStarted) return;
    batch(() => {
      // Nothing has run: the request goes back to where it was written.
      session.turns.value = session.turns.peek().filter((other) => other !== turn);
      session.arrived = [];
      session.status.value = "idle";
      sessions.starting.value = sessions.starting.peek().filter((other) => other !== session);
      giveBack(session, writing);
    });
    // The host may have refused because something else runs there.
    if (!isNew) void sessions.refresh().catch(() => undefined);
  };

  const steer = async (session: Session, writing: Writing) => {
    const request = requestOf(writing);
    const turnIndex = nextTurnIndex(session);
    // The running turn takes nothing that would change its modes.
    const modes = session.runsWith ?? modesOf(session);
    await host.request("agent/steer", {
      sessionId: session.id.peek() ?? "",
      ...(await promptOf(host, session.folder.peek(), request)),
      ...modes,
      turnIndex,
    });
    showRequest(session, { ...request, turnIndex, mode: modes.mode, at: now() }, now());
  };

  const sendText = async (session: Session, writing: Writing, options: StartOptions) => {
    if (!hasContent(writing)) return;
    // Only the history tells the number of the next request.
    if (session.id.peek() !== null && session.history.peek() !== "read") await sessions.readHistory(session);
    if (!isRunning(session)) return start(session, writing, options);
    // A session without an id cannot be written into yet.
    if (settings.current.peek().followUpBehavior === "interrupt" && session.id.peek() !== null) {
      try {
        await steer(session, writing);
        return;
      } catch {
        // The turn has just ended, or takes nothing more: then the text comes after it.
        if (!isRunning(session)) return start(session, writing, options);
      }
    }
    session.followUps.value = [...session.followUps.peek(), writing];
  };

  const drop = (session: Session, followUp: Writing) => {
    session.followUps.value = session.followUps.peek().filter((other) => other !== followUp);
  };

  const sendNow = async (session: Session, followUp: Writing) => {
    drop(session, followUp);
    await sendText(session, followUp, {});
  };

  host.onPush((push) => {
    if (push.kind !== "agent-event" || push.event.type !== "done") return;
    const session = sessions.byKey(push.key);
    const next = session?.followUps.peek()[0];
    // After a stop or a failure the person decides whether the text still fits.
    if (session && next && session.status.peek() === "done") void sendNow(session, next);
  });

  return {
    async send(session, git) {
      // Without a file that it speaks of, the request would be another one.
      const attaching = session.attaching.peek().map(({ done }) => done);
      if (attaching.length > 0 && (await Promise.all(attaching)).includes(false)) return;
      const writing = session.writing.peek();
      session.writing.value = NOTHING_WRITTEN;
      await sendText(session, { ...writing, text: writing.text.trim() }, git ? { git } : {});
    },
    sendText: (session, text, intent) =>
      sendText(session, { ...NOTHING_WRITTEN, text }, intent ? { intent } : {}),
    async attach(session, files) {
      const problems = await attachFiles(host, session, files);
      if (problems.length > 0) fail(session, problems.join("\n"));
    },
    async stop(session) {
      // The host knows a session that is still being prepared by its draft.
      const sessionId = session.id.peek() ?? session.draftId;
      await attempt(session, () => host.request("agent/cancel", { sessionId }));
    },
    async compact(session) {
      await attempt(session, async () => {
        const answer = await host.request("agent/compact", { sessionId: session.id.peek() ?? "" });
        if (!answer.compacted) throw new Error(answer.message);
      });
    },
    async setModel(session, model) {
      const sessionId = session.id.peek();
      if (sessionId) await attempt(session, () => host.request("sessions/setModel", { sessionId, model }));
      else session.model.value = model;
    },
    takeBack(session, followUp) {
      drop(session, followUp);
      giveBack(session, followUp);
    },
    sendNow,
    async edit(session, turnIndex, writing, restoreFiles) {
      const sessionId = session.id.peek() ?? "";
      let problem: string | undefined;
      const isRewound = await attempt(session, async () => {
        const result = await host.request("agent/rewind", { sessionId, turnIndex, restoreFiles });
        if (!result.forked || !result.sessionId) throw new Error(result.forkError);
        const kept = session.turns.peek().filter(({ request }) => (request?.turnIndex ?? -1) < turnIndex);
        batch(() => {
          sessions.name(session, result.sessionId ?? sessionId);
          session.turns.value = kept;
          if (result.mode) session.mode.value = result.mode;
        });
        problem = result.restoreError;
      });
      if (!isRewound) return giveBack(session, writing);
      await start(session, writing, {});
      if (problem) session.problem.value = problem;
    },
    async branch(session, turnIndex) {
      const isIt = (turn: Turn) => turn.request?.turnIndex === turnIndex;
      const request = session.turns.peek().find(isIt)?.request;
      let twin: Session | null = null;
      await attempt(session, async () => {
        const sessionId = session.id.peek() ?? "";
        const answer = await host.request("agent/branch", { sessionId, turnIndex, keepSource: true });
        twin = sessions.open(answer.sessionId);
        twin.folder.value = session.folder.peek();
        await sessions.readHistory(twin);
        const isLeftOut = !twin.turns.peek().some(isIt);
        if (request && isLeftOut && !hasContent(twin.writing.peek())) twin.writing.value = writingOf(request);
      });
      return twin;
    },
    previewRestore: (session, turnIndex) =>
      host.request("checkpoint/preview", { sessionId: session.id.peek() ?? "", turnIndex }),
    async restore(session, turnIndex) {
      const sessionId = session.id.peek() ?? "";
      return (await host.request("checkpoint/restore", { sessionId, turnIndex })).failed;
    },
    async mark(session, turnIndex, title) {
      await attempt(session, async () => {
        const sessionId = session.id.peek() ?? "";
        session.marks.value = (
          await host.request("app/sessions/chapter", { sessionId, turnIndex, title })
        ).chapters;
      });
    },
  };
}

/** A text that was not sent: back into the console, before what has been written there since. */
function giveBack(session: Session, { text, references, attachments }: Writing): void {
  const since = session.writing.peek();
  session.writing.value = {
    text: [text, since.text].filter((part) => part !== "").join("\n\n"),
    references: [...references, ...since.references],
    attachments: [...attachments, ...since.attachments],
  };
}

type WrittenRequest = Pick<TurnRequest, "text" | "attachments">;

function requestOf(writing: Writing): WrittenRequest {
  const attachments = [...writing.attachments];
  return { text: writeReferences(writing), ...(attachments.length > 0 && { attachments }) };
}

async function promptOf(host: Host, folder: string, { text, attachments = [] }: WrittenRequest) {
  const { prompt, ...skill } = await expandSkill(host, folder, text);
  return { prompt: prompt + attachmentBlock(attachments), ...skill };
}

/** "/name request" becomes the skill's own prompt; a slash that begins no skill is just text. */
async function expandSkill(
  host: Host,
  folder: string,
  text: string,
): Promise<{ prompt: string; skillToken?: string }> {
  const [, name = "", args = ""] = /^\/([A-Za-z0-9]\S*)(?:\s+([\s\S]*))?$/.exec(text) ?? [];
  if (name === "" || folder === "") return { prompt: text };
  const { skills } = await host.request("skills/list", { cwd: folder });
  const isSkill = skills.some(
    (skill) => skill.name.toLowerCase() === name.toLowerCase() || skill.id === name,
  );
  if (!isSkill) return { prompt: text };
  const { prompt, skillToken } = await host.request("skills/prompt", {
    cwd: folder,
    name,
    args,
    display: text,
  });
  return { prompt, ...(skillToken && { skillToken }) };
}
