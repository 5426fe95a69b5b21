/*
 * Tests how a draft becomes a target and a selection of tools, and when the account is lent again.
 * The first two tests call pure functions; the last one plays a host that notes each attach
 * carrying provisioning.
 */
import { expect, test } from "vitest";
import { IDLE_AUTH_STATE } from "../../../shared/account/auth-state.ts";
import { ACCOUNT_PROVIDER, type RemoteWorkspace } from "../../../shared/remote/remote-workspace.ts";
import type { RemoteTarget } from "../../../shared/sessions/remote-target.ts";
import { connectHost } from "../../host/bridge.ts";
import { playRecording } from "../../host/play-recording.ts";
import { draftOf, emptyDraft, hostConnection, selectionsOf, targetOf, toolKey } from "./state.ts";

// The second row also shows that spaces around the address are dropped and the port becomes a
// number. The third needs its brackets to tell the colons of the host from the one before the
// port.
test.each<[string, RemoteTarget]>([
  ["estufa", { kind: "ssh", host: "estufa" }],
  [" ana@estufa:2222 ", { kind: "ssh", host: "estufa", user: "ana", port: 2222 }],
  ["ana@[::1]:22", { kind: "ssh", host: "::1", user: "ana", port: 22 }],
])("%s is reached at %j, and shown so again", (address, target) => {
  expect(targetOf({ ...emptyDraft(), address })).toEqual(target);
  const workspace = { id: "w", target, root: "/", cwd: "", label: "", status: "connected" } as const;
  expect(targetOf(draftOf(workspace))).toEqual(target);
});

test("the account is lent without the secrets of tools, unless those go too", () => {
  const one = (id: string) => ({ id, label: id, hasCredentials: true });
  const candidates = {
    skills: [],
    plugins: [],
    mcpServers: [one("estoque")],
    providers: [one("desktop-account")],
  };
  // The skill "gone" is not among the candidates, so it must be missing from each selection below.
  const taken = [
    toolKey("providers", "desktop-account"),
    toolKey("mcpServers", "estoque"),
    toolKey("skills", "gone"),
  ];
  const nothing = { skills: [], plugins: [], mcpServers: [], providers: [] };
  const account = { providers: ["desktop-account"] };
  const tool = { mcpServers: ["estoque"] };
  // One flag covers a whole selection, so the account goes with credentials and the tool goes
  // separately without them.
  expect(selectionsOf({ taken, withSecrets: false }, candidates)).toEqual([
    { ...nothing, ...account, includeCredentials: true },
    { ...nothing, ...tool, includeCredentials: false },
  ]);
  expect(selectionsOf({ taken, withSecrets: true }, candidates)).toEqual([
    { ...nothing, ...account, ...tool, includeCredentials: true },
  ]);
  // A single undefined, not an empty list, makes connect attach once without provisioning.
  expect(selectionsOf({ taken: [], withSecrets: true }, candidates)).toEqual([undefined]);
});

test("the account goes only to the host for which it was chosen, and once for each connection", async () => {
  // Read anew by each call of reached, so raising it stands for a new connection to the same host.
  let connectedAt = 1;
  const reached = (name: string): RemoteWorkspace => {
    const target = { kind: "ssh", host: name } as const;
    return { ...{ id: name, target, root: "/", cwd: name, label: "", connectedAt }, status: "connected" };
  };
  const lent: unknown[] = [];
  const vorq = playRecording({
    answers: {
      "app/remote/provisioning": {
        ...{ skills: [], plugins: [], mcpServers: [] },
        providers: [{ id: ACCOUNT_PROVIDER, label: "", hasCredentials: true }],
      },
      "app/remote/attach": ({ target, provisioning }) => {
        const { host } = target as { host: string };
        if (provisioning) lent.push(host);
        return { workspace: reached(host) };
      },
    },
  });
  const { change, connect, lend, prepare, readCandidates } = hostConnection(
    connectHost(vorq, queueMicrotask),
  );
  await readCandidates();
  change({ address: "alheio" });
  await connect();
  change({ address: "estufa", taken: [toolKey("providers", ACCOUNT_PROVIDER)] });
  await connect();
  // Neither call attaches: "alheio" was not given the account, and "estufa" got it over connection
  // 1, which still holds.
  for (const name of ["alheio", "estufa"]) await prepare(reached(name));
  expect(lent).toEqual(["estufa"]);
  connectedAt = 2;
  // Over connection 2 the first "estufa" lends again and records it, so the second returns early.
  for (const name of ["alheio", "estufa", "estufa"]) await prepare(reached(name));
  expect(lent).toEqual(["estufa", "estufa"]);
  lend("alheio", true);
  await prepare(reached("alheio"));
  // Taking all entries out also empties the list for the last check.
  expect(lent.splice(0)).toEqual(["estufa", "estufa", "alheio"]);
  // The auth event clears the permissions. Without that, connection 3 would lend the account to
  // "estufa" once more.
  vorq.play.tell({ kind: "auth", state: { ...IDLE_AUTH_STATE, revision: 1 } });
  connectedAt = 3;
  await prepare(reached("estufa"));
  expect(lent).toEqual([]);
});
