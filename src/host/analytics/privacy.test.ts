import { beforeAll, expect, onTestFinished, test } from "vitest";
import { startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { temporaryStore } from "../files/temporary-folder.fixture.ts";
import { AgentAnalytics } from "./agent-turns.ts";
import {
  createDesktopAnalytics,
  desktopChatAnalyticsSink,
  refreshingDesktopAnalytics,
} from "./desktop-analytics.ts";
import { ANALYTICS_EVENTS } from "./events.ts";

/** Put in every place where a person's own words, files and names can come from. */
const WRITTEN = "marmalade";

// Unbundled, the gateway's client takes longer to load than the last batch waits at the end.
beforeAll(() => import("gateway-client/funcs/analyticsCapture"), 60_000);

async function startAnalytics(environment: NodeJS.ProcessEnv = {}) {
  const gateway = await startGateway();
  temporaryStore();
  onTestFinished(async () => {
    await gateway.close();
  });
  const config = { serverURL: gateway.origin, captureKey: "not-a-key" };
  const scope = { id: "scope", name: WRITTEN };
  const user = {
    id: "user",
    email: `${WRITTEN}@example.org`,
    name: WRITTEN,
    organization: scope,
    team: scope,
  };
  const desktop = createDesktopAnalytics("1.0.0", { config, environment });
  return { gateway, analytics: refreshingDesktopAnalytics(desktop, () => user) };
}

test("nothing that a person wrote, named or keeps on the machine is sent", async () => {
  const { gateway, analytics } = await startAnalytics();
  const turns = new AgentAnalytics(analytics);
  const request = { prompt: WRITTEN, cwd: `/home/${WRITTEN}`, git: { worktree: true, branch: WRITTEN } };
  turns.turnStarted({
    ...request,
    turnId: "turn",
    draftId: WRITTEN,
    sessionId: `session ${WRITTEN}`,
    model: `user-${WRITTEN}/fast`,
    skill: {
      id: `vorq/${WRITTEN}`,
      provider: "vorq",
      scope: "project",
      source: "project",
      invocationForm: "slash",
    },
  });
  const question = { question: WRITTEN, header: WRITTEN, options: [{ label: WRITTEN, description: "" }] };
  for (const event of [
    { type: "assistant-message", text: WRITTEN, partId: WRITTEN },
    { type: "tool-start", callId: WRITTEN, name: WRITTEN, args: { path: WRITTEN } },
    { type: "tool-end", callId: WRITTEN, name: WRITTEN, output: WRITTEN, isError: true },
    { type: "question-asked", request: { id: WRITTEN, sessionID: WRITTEN, questions: [question] } },
    { type: "question-resolved", requestID: WRITTEN, answers: [[WRITTEN]] },
    { type: "error", message: WRITTEN },
    { type: "status", status: "error" },
  ] as const) {
    turns.event(WRITTEN, event as never, "turn");
  }
  turns.turnAccepted("turn", `session ${WRITTEN}`, `/home/${WRITTEN}/model.gguf`);
  desktopChatAnalyticsSink(analytics)
    .snapshot()
    .capture({ outcome: "failed", durationMs: 1, model: `http://${WRITTEN}.example`, attachmentCount: 1 });
  // An event with text that should never have been passed.
  analytics.capture(ANALYTICS_EVENTS.reviewOpened, { review_scope: `${WRITTEN}.txt`, [WRITTEN]: true });
  await analytics.shutdown();

  const names = gateway.batches.flatMap(({ events }) => events.map((event) => event.event_name));
  expect(names).toEqual([
    ANALYTICS_EVENTS.skillInvoked,
    ANALYTICS_EVENTS.questionResolved,
    ANALYTICS_EVENTS.agentTurnCompleted,
    ANALYTICS_EVENTS.chatTurnCompleted,
    ANALYTICS_EVENTS.reviewOpened,
  ]);
  const sent = gateway.requests.map(({ url, headers, body }) => [url.href, headers, String(body)]);
  expect(JSON.stringify(sent)).toContain("sha256:");
  expect(JSON.stringify(sent)).not.toContain(WRITTEN);
  // The gateway would complain of a credential beside the capture key.
  expect(gateway.complaints).toEqual([]);
});

test("somebody who asks not to be tracked is not", async () => {
  const { gateway, analytics } = await startAnalytics({ DO_NOT_TRACK: "1" });
  analytics.capture(ANALYTICS_EVENTS.appStarted);
  await analytics.shutdown();
  expect(gateway.requests).toEqual([]);
});
