/*
 * Plays the cloud's requests against recorded answers and checks what the page asks, in which
 * order, and what is left in the session. `begin` builds a workbench whose only area prepares its
 * sessions with `prepareCloud`, so a test's `send` goes through creating, cloning and starting the
 * agent. The last tests need no message and call the computer or the account directly.
 */
import { expect, test, vi } from "vitest";
import type { CloudEnvironment } from "../../../shared/cloud/cloud-environments.ts";
import type { CloudSessionRepository } from "../../../shared/cloud/cloud-repositories.ts";
import { CLOUD_FOLDER, type Place } from "../../../shared/places/place.ts";
import { connectHost } from "../../host/bridge.ts";
import { playRecording } from "../../host/play-recording.ts";
import type { Recording } from "../../host/recording.ts";
import { placeArea } from "../../store/area.ts";
import { createLayout } from "../../store/kept/layout.ts";
import { createWorkbench } from "../../store/workbench.ts";
import { computerOf } from "./computer.ts";
import { prepareCloud } from "./prepare.ts";
import { cloudAccount, cloudChoice } from "./state.ts";

const place: Place = { folder: CLOUD_FOLDER, icon: "globe", name: "", detail: "", kind: "" };
/**
 * `prepareCloud` only checks that a clone was granted and reads nothing from the repository, so an
 * empty object will do.
 */
const repository = {} as CloudSessionRepository;

/** A new session in the cloud with two repositories, and what the page asked for. */
function begin(answers: Recording["answers"]) {
  // A test's own answers are spread last and so replace the usual ones of the same method.
  const vorq = playRecording({
    answers: {
      "sessions/list": { sessions: [] },
      "app/sandbox/create": { ok: true, sessionId: "c", repositoryManifestVersion: 1 },
      "app/sandbox/clone": { ok: true, repository },
      "agent/start": { sessionId: "c" },
      ...answers,
    },
  });
  const area = placeArea({ id: "cloud", places: () => [place], prepare: prepareCloud });
  const workbench = createWorkbench(
    connectHost(vorq, queueMicrotask),
    [area],
    createLayout(undefined, undefined),
  );
  // A draft has no id yet, which is what makes `prepareCloud` create a computer first.
  const session = workbench.sessions.draft();
  workbench.projects.choose(session, CLOUD_FOLDER);
  cloudChoice(session).repositories.value = [
    { repositoryId: 1, ref: "gone" },
    { repositoryId: 2, ref: null },
  ];
  session.writing.value = { text: "Begin", references: [], attachments: [] };
  // Keeps the calls for the computer and the agent, in order, by their last word:
  // "app/sandbox/create" becomes "create" and "agent/start" becomes "start", while "sessions/list"
  // is dropped.
  const asked = () =>
    vorq.calls.flatMap(({ method }) =>
      /^(?:app\/sandbox|agent)/.test(method) ? method.replace(/.*\//, "") : [],
    );
  // The parameters of the first such call, or undefined if it was not made.
  const sent = (wanted: string) => vorq.calls.find(({ method }) => method === wanted)?.params;
  return { ...workbench, session, asked, sent, send: () => workbench.conversation.send(session) };
}

// Both repositories leave the choices once tried, and the session has its id after the first
// attempt. The second `send` therefore has no steps left and goes straight to the agent.
test("a repository that is refused keeps nothing else back, and the person decides whether to go on", async () => {
  const { asked, send, session } = begin({
    "app/sandbox/clone": ({ clone }) =>
      clone.repositoryId === 1 ? { ok: false, error: "No such branch." } : { ok: true, repository },
  });
  await send();
  expect(asked()).toEqual(["create", "clone", "clone"]);
  // The text is back in the field and no turn remains, so the person can send the same message
  // again.
  expect([session.writing.value.text, session.turns.value]).toEqual(["Begin", []]);
  expect(session.problem.value).toContain("No such branch.");
  await send();
  expect(asked()).toEqual(["create", "clone", "clone", "start"]);
});

// Neither request may name the model: the computer is created with an empty wish, and the agent
// starts without the property.
test("a model of the person's own provider stays on their computer", async () => {
  const { send, sent, session } = begin({});
  session.model.value = "user-horta-1/couve";
  await send();
  expect(sent("app/sandbox/create")).toEqual({});
  expect(sent("agent/start")).not.toHaveProperty("model");
});

test("who stops the preparation and sends again gets the same computer, with all that was wished", async () => {
  // The 30 ms keep the creation running while the test stops it.
  const { asked, conversation, send, session } = begin({
    "app/sandbox/create": async (_, { wait }) => {
      await wait(30);
      return { ok: true, sessionId: "c", repositoryManifestVersion: 1 };
    },
  });
  const first = send();
  // Looks every 2 ms, because the default pause of `waitFor` is longer than the creation takes.
  await vi.waitFor(() => expect(asked()).toEqual(["create"]), { interval: 2 });
  await conversation.stop(session);
  await first;
  expect([session.writing.value.text, session.problem.value]).toEqual(["Begin", null]);
  // Only one "create" may appear: the second attempt waits for the running creation or finds the
  // session named. Both clones follow, since the stop came before either was tried.
  await send();
  expect(asked()).toEqual(["create", "clone", "clone", "start"]);
});

test("a new pull request can be opened before the service lists it", async () => {
  const { host, session } = begin({
    "app/sandbox/createPullRequest": { ok: true, url: "https://github.test/a/b/pull/7" },
    "app/sandbox/repositories": { ok: false, repositoryManifestVersion: 1, error: "Later." },
  });
  const computer = computerOf(host, session);
  // Must not reject: the address is stored before the list is read, and the refused reading is
  // swallowed.
  await computer.createPullRequest(2);
  expect(computer.created.value.get(2)).toBe("https://github.test/a/b/pull/7");
});

test("environments can be used while GitHub can't be reached", async () => {
  const environments = [{ environmentId: 1 } as CloudEnvironment];
  const answers: Recording["answers"] = {
    "app/environments/list": { ok: true, maxRepositories: 5, environments },
    "app/sandbox/github": { ok: false, error: "No GitHub." },
  };
  const account = cloudAccount(connectHost(playRecording({ answers }), queueMicrotask));
  // The reading has to report the failure and still keep the environments it got.
  await expect(account.read()).rejects.toThrow("No GitHub.");
  expect(account.environments.value.environments).toHaveLength(1);
});
