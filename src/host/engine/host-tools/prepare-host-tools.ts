/*
 * Decides which host tools a child gets for a turn, registers them with the harness and opens the
 * set that answers their calls. The child's state says which tools are active, families are built
 * from that, and register sends their definitions if they have changed. The same path runs ahead
 * of a turn for a child that was started for reading, and a real turn waits for that before it
 * begins its own. The turn can end during a wait, so it is checked again before more is done in
 * its name. The child's record holds what was last registered and the offer under way.
 */
import { missingConnectorsText } from "../../../shared/connectors/missing-connectors.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { childToolPolicy, PLAN_TOOLS } from "../../harness/child/command/tool-policy.ts";
import type { HarnessChild } from "../../harness/child/harness-child.ts";
import type { SubagentManager } from "../../subagents/runs/subagent-manager.ts";
import { BROWSER_HOST_TOOL, registerBrowserHostTools } from "../../tools/browser.ts";
import { stopChild } from "../children/child-exit.ts";
import { rememberParentMemory } from "../memory/project-memory-guard.ts";
import { childGoneQuestion } from "../messages.ts";
import type { ChildRecord } from "../state/child-registry.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { type HostToolSet, noHostTools } from "../state/turns/host-tool-set.ts";
import { isLive, newTurnRun, type TurnRun } from "../state/turns/turn-run.ts";
import { finishTurn } from "../turn/finish-turn.ts";
import { browserTool } from "./browser-tool.ts";
import { connectorTools } from "./connector-tools.ts";
import { questionTool } from "./question-tool.ts";
import { sessionContextTool } from "./session-context-tool.ts";
import { sessionToolFamily } from "./session-tool-family.ts";
import { checkedSubagentTools, toolsToHandOn } from "./subagent-policy.ts";
import { subagentTools } from "./subagent-tools.ts";
import { openHostTools, type ToolFamily } from "./tool-families.ts";
import { workflowTools } from "./workflow-tools.ts";

/** Gives the child the tools that the host offers it in this turn. A turn that ends meanwhile gets none. */
export async function prepareHostTools(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
): Promise<HostToolSet> {
  const { child } = session;
  await engine.children.of(child)?.connectors?.ready?.();
  // An offer made ahead may still be setting tools. Waiting for it keeps two registrations from
  // overlapping and lets register see its result.
  await engine.children.of(child)?.offeredAhead;
  if (!isLive(session, run)) return noHostTools;
  reportMissingConnectors(engine, session, run);
  const state = await child.request("get_state");
  if (!isLive(session, run)) return noHostTools;
  const active = activeTools(state);
  const families = sharedFamilies(engine, session, run, active);
  // The child's list may already contain host tools from an earlier turn, hence the Set. Active
  // read and browser_use with an offered browser_use give read and browser_use once. Without a
  // list from the child this stays undefined, which means unknown and not empty.
  const available = active && [...new Set([...active, ...namesOf(families)])];
  if (session.subagentChild) {
    // Runs before register, so a subagent whose model, effort or tools do not fit its policy is
    // stopped before it has been given a tool.
    session.toolNames = checkedSubagentTools(session, session.subagentChild, state, available);
  } else if (available && !engine.childOnly) {
    // Taken before the top-level families are added, so their tools are not handed on to
    // subagents. It must also come before captureTurn, which reads toolNames from the session.
    session.toolNames = toolsToHandOn(engine, available);
    const subagents = await captureTurn(engine, session, run, state);
    if (!isLive(session, run)) return noHostTools;
    families.push(...topLevelFamilies(engine, session, run, subagents));
  }
  // Has to finish before the prompt is sent, so that the model knows these tools from the start of
  // the turn.
  await register(engine.children.of(child), child, families, active);
  return openHostTools(families, (answer) => {
    if (child.send(answer)) return;
    // Without its answer the child would wait for ever.
    finishTurn(engine, session, "error", childGoneQuestion());
    stopChild(engine, child);
  });
}

/**
 * Gives a child that was started for reading the tools that its next turn will offer, since the harness takes a while
 * to set them and the prompt would have to wait. Tools that change until then are set again by the turn.
 */
export function offerToolsAhead(engine: Engine, session: LiveSession): void {
  const { child, id, cwd } = session;
  const record = engine.children.of(child);
  // Subagents are left out, since their tools depend on a policy that is checked in the turn. A
  // record that already has an offer is skipped, so a child gets one at most.
  if (!record || record.offeredAhead || engine.childOnly || engine.registry.getEntry(id)?.subagent) return;
  const offer = async () => {
    const active = activeTools(await child.request("get_state"));
    // Without a list of active tools nothing is offered, and the turn does the whole work itself.
    if (!active) return;
    const manager = engine.subagents?.obtain();
    const definitions = (await manager?.definitionsIn(cwd)) ?? [];
    // No turn is captured here, so the definitions are loaded for the session's folder and fixed
    // for this offer.
    const subagents = manager && { ...manager, definitions: () => definitions };
    // Only the definitions of these families are used. The turn builds its own with its real run,
    // and if both serialize alike, register sends nothing more.
    const families = sharedFamilies(engine, session, NO_TURN, active);
    families.push(...topLevelFamilies(engine, session, NO_TURN, subagents));
    await register(record, child, families, active);
  };
  // Stored at once, before the offer is done, so that a turn or a second call finds it. The catch
  // belongs to the stored promise: a failed offer does not fail the turn that waits for it.
  record.offeredAhead = offer().catch((error) => {
    // A child that has exited makes the request fail as a matter of course, so that is not logged.
    if (child.alive) log("omp", "could not offer tools ahead of a turn:", errorMessage(error));
  });
}

/** A turn that never runs: every tool call in its name is refused. */
const NO_TURN = newTurnRun({
  turnId: "",
  draftId: undefined,
  recordedTurn: undefined,
  scheduledRunId: undefined,
  prompt: "",
  literal: true,
  delivery: undefined,
});

function reportMissingConnectors(engine: Engine, session: LiveSession, run: TurnRun): void {
  const { children, emit } = engine;
  const { connectors, connectorsFailure } = children.of(session.child) ?? {};
  // A failure noted on the record itself goes before one that the connectors report.
  const failure = connectorsFailure ?? connectors?.failure;
  if (failure === undefined) return;
  emit(session.id, { type: "error", message: missingConnectorsText(failure) }, run.turnId);
}

/** The tools that the child has switched on, including tools that the host has given it before. */
function activeTools({ dumpTools }: JsonRecord): string[] | undefined {
  // Entries without a name are dropped: [{ name: "read" }, {}] gives ["read"]. A missing list
  // gives undefined, so callers can tell it from a child with no tools.
  return asArray(dumpTools)?.flatMap((tool) => asString(asRecord(tool)?.name) ?? []);
}

/** The tools that subagents may have too. */
function sharedFamilies(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  active: readonly string[] | undefined,
): ToolFamily[] {
  const { browser } = engine;
  const { subagentChild: policy, mode } = session;
  const connectors = engine.children.of(session.child)?.connectors;
  const families: ToolFamily[] = [];
  // Connectors without tools add no family, so calls with their prefix are not taken either.
  if (connectors && connectors.tools.length > 0) {
    families.push(connectorTools(engine, connectors, session, run));
  }
  // The host's question tool is offered only where the child has its own "ask" active.
  if (active?.includes("ask")) families.push(questionTool(engine, session, run));
  // For a subagent the policy and the mode decide. Otherwise the child's tools must be known and
  // the engine must not be for children only.
  const mayBrowse = policy
    ? childToolPolicy(policy.tools, mode).includes(BROWSER_HOST_TOOL.name)
    : active && !engine.childOnly;
  if (browser && mayBrowse) families.push(browserTool(engine, browser, session, run));
  return families;
}

/** Subagents start from the turn as it is now. */
async function captureTurn(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  state: JsonRecord,
): Promise<SubagentManager | undefined> {
  const subagents = engine.subagents?.obtain();
  if (!subagents) return undefined;
  const { id: sessionId, cwd, model, mode, permissionMode, prepared, toolNames = [] } = session;
  const { turnId, scheduledRunId } = run;
  const thoughtLevel = asString(state.thinkingLevel);
  // Results that could not be delivered are tried again when the person writes, not at each automatic delivery.
  if (!run.delivery) subagents.resetDeliveryFailures(sessionId);
  // Done before the capture, so the parent's memory is noted by the time a subagent can start from
  // this turn.
  rememberParentMemory(engine, session);
  await subagents.captureParent({
    ...{ sessionId, turnId, cwd, model, mode, permissionMode },
    ...(thoughtLevel && { thoughtLevel }),
    ...(scheduledRunId !== undefined && { scheduledRunId }),
    tools: toolNames.filter((name) => mode !== "plan" || PLAN_TOOLS.includes(name)),
    preparedSpawn: prepared,
    ...(prepared.instructions && { instructions: prepared.instructions }),
  });
  return subagents;
}

function topLevelFamilies(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  subagents: SubagentManager | undefined,
): ToolFamily[] {
  const { sessionTools = [], subagents: access } = engine;
  // This order is the order in which the child gets the tools. Changing it changes the serialized
  // definitions and so causes a new registration.
  const families = [sessionContextTool(engine, session, run)];
  families.push(...sessionTools.map((tools) => sessionToolFamily(tools, session, run)));
  if (access?.workflows) families.push(workflowTools(engine, access.workflows, session, run));
  if (subagents) families.push(subagentTools(subagents, session, run));
  return families;
}

/** Sets the child's tools only when they differ from the last turn's, since the person waits for it. */
async function register(
  record: ChildRecord | undefined,
  child: HarnessChild,
  families: readonly ToolFamily[],
  active: readonly string[] = [],
): Promise<void> {
  const tools = families.flatMap((family) => family.tools);
  const names = namesOf(families);
  const definitions = JSON.stringify(tools);
  // Both conditions are needed: equal definitions show that nothing new is offered, and the active
  // names show that the child still has it all. An unknown list counts as empty here, so any
  // offered tool is registered again.
  if (!record || (record.hostTools === definitions && names.every((name) => active.includes(name)))) return;
  // Cleared before the request and set after it. If the request fails, the record matches no
  // definitions and the next turn tries again.
  record.hostTools = "";
  if (names.includes(BROWSER_HOST_TOOL.name)) {
    // The browser's helper is given the whole list, not just its own tool, so the other families
    // are registered by the same call.
    await registerBrowserHostTools((type, payload) => child.request(type, payload), tools);
  } else await child.request("set_host_tools", { tools });
  record.hostTools = definitions;
}

const namesOf = (families: readonly ToolFamily[]) =>
  families.flatMap(({ tools }) => tools.map(({ name }) => name));
