import { batch, signal } from "@preact/signals";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { firstModel } from "../../store/account/models.ts";
import { growingList } from "../../store/session/growing.ts";
import type { Session } from "../../store/session/session.ts";
import type { ChoreItem, Item } from "../../store/session/turn.ts";
import type { Workbench } from "../../store/workbench.ts";
import { cloudAccount, cloudChoice, granted } from "./state.ts";
import { texts } from "./texts.ts";

/** Computers being created. A request sent again after a stop uses the same one. */
const creations = new WeakMap<Session, Promise<void>>();

/**
 * Prepares a session's computer, as steps of its first turn. Each step is removed from the session's choices when it
 * was tried: a request sent again does not repeat what failed, and after a stop goes on with the rest.
 */
export async function prepareCloud(
  workbench: Workbench,
  session: Session,
  stopped: AbortSignal,
): Promise<void> {
  const { host } = workbench;
  const { environment, repositories, needsSetup } = cloudChoice(session);
  const creation = session.id.peek() === null ? chore(texts.creates) : undefined;
  const clones = repositories.peek().map((repository) => {
    const account = cloudAccount(host);
    const name = account.nameOf(repository.repositoryId);
    const branch = repository.ref ?? account.find(repository.repositoryId)?.defaultBranch ?? "";
    return { repository, name, step: chore((isDone) => texts.clones(name, isDone), branch) };
  });
  const script = environment.peek()?.name ?? "";
  const setup = needsSetup.peek() ? chore((isDone) => texts.prepares(script, isDone)) : undefined;
  const steps = [creation, ...clones.map(({ step }) => step), setup].filter((step) => step !== undefined);
  if (steps.length === 0) return;
  const begin = chore(texts.agentBegins);
  const items = session.turns.peek().at(-1)?.items ?? growingList<Item>();
  items.value = [...items.peek(), ...steps, begin];

  if (creation) await carryOut(creation, () => computerFor(workbench, session));
  const sessionId = session.id.peek() ?? "";
  const failures: string[] = [];
  for (const { repository, name, step } of clones) {
    stopped.throwIfAborted();
    const { repositoryId, ref } = repository;
    const clone = { repositoryId, ...(ref && { ref }) };
    const ask = async () => granted(await host.request("app/sandbox/clone", { sessionId, clone }));
    // Go on with the other repositories.
    await carryOut(step, ask).catch((error) => failures.push(texts.notCloned(name, errorMessage(error))));
    repositories.value = repositories.peek().filter((other) => other !== repository);
  }
  stopped.throwIfAborted();
  if (setup && failures.length === 0) {
    needsSetup.value = false;
    await carryOut(setup, () => runSetup(workbench, sessionId)).catch((error) =>
      failures.push(errorMessage(error)),
    );
  }
  if (failures.length > 0) throw new Error([...failures, texts.canGoOn()].join("\n"));
  // The agent's own steps follow.
  items.value = items.peek().filter((item) => item !== begin);
}

/** Runs the script of the session's environment; fails when the script does. */
export async function runSetup({ host }: Pick<Workbench, "host">, sessionId: string): Promise<void> {
  const { status, exitCode, detail } = granted(await host.request("app/sandbox/setup", { sessionId }));
  if (status === "failed") throw new Error(texts.setupFailed(exitCode, detail));
  if (status === "running") throw new Error(texts.setupRuns());
}

function computerFor(workbench: Workbench, session: Session): Promise<void> {
  const known = creations.get(session);
  if (known) return known;
  const creation = createComputer(workbench, session).finally(() => creations.delete(session));
  creations.set(session, creation);
  return creation;
}

async function createComputer(workbench: Workbench, session: Session): Promise<void> {
  const { host, models, sessions, settings } = workbench;
  const environmentId = cloudChoice(session).environment.peek()?.environmentId;
  const model = firstModel(session, settings) || models.usual.peek();
  const wish = { ...(environmentId !== undefined && { environmentId }), ...(model && { model }) };
  const { sessionId } = granted(await host.request("app/sandbox/create", wish));
  batch(() => {
    const isStarting = sessions.starting.peek().includes(session);
    sessions.name(session, sessionId);
    // Shown as starting: the agent has nothing to do yet, but the person waits for it.
    if (isStarting) sessions.starting.value = [...sessions.starting.peek(), session];
  });
}

const chore = (label: ChoreItem["label"], outcome = ""): ChoreItem => ({
  kind: "chore",
  label,
  outcome,
  state: signal("ahead"),
});

async function carryOut(step: ChoreItem, act: () => Promise<unknown>): Promise<void> {
  step.startedAt = Date.now();
  step.state.value = "runs";
  try {
    await act();
    step.endedAt = Date.now();
    step.state.value = "done";
  } catch (error) {
    step.endedAt = Date.now();
    step.state.value = "failed";
    throw error;
  }
}
