import { expect, test } from "vitest";
import type { RemoteTarget } from "../../../shared/sessions/remote-target.ts";
import { draftOf, emptyDraft, selectionsOf, targetOf, toolKey } from "./state.ts";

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
  const taken = [
    toolKey("providers", "desktop-account"),
    toolKey("mcpServers", "estoque"),
    toolKey("skills", "gone"),
  ];
  const nothing = { skills: [], plugins: [], mcpServers: [], providers: [] };
  const account = { providers: ["desktop-account"] };
  const tool = { mcpServers: ["estoque"] };
  expect(selectionsOf({ taken, withSecrets: false }, candidates)).toEqual([
    { ...nothing, ...account, includeCredentials: true },
    { ...nothing, ...tool, includeCredentials: false },
  ]);
  expect(selectionsOf({ taken, withSecrets: true }, candidates)).toEqual([
    { ...nothing, ...account, ...tool, includeCredentials: true },
  ]);
  expect(selectionsOf({ taken: [], withSecrets: true }, candidates)).toEqual([undefined]);
});
