/*
 * Checks the stored forms of goals, handoffs and remote sessions, and a ledger of limited size.
 * Goals and handoffs that break a rule give undefined. The remote parsers for targets and roots
 * throw instead, while the one for a whole session link turns such errors into undefined. The
 * ledger is filled beyond its limit to show what it keeps and what it reports.
 */
import { describe, expect, test } from "vitest";
import {
  isRemoteCwd,
  parseRemoteRoot,
  parseRemoteSession,
  parseRemoteTarget,
  remoteCwd,
  remoteWorkspaceId,
} from "../../shared/sessions/remote-target.ts";
import { FailClosedValueLedger } from "./closed-session-ledger.ts";
import { parseSessionGoal, sameGoal } from "./session-goal.ts";
import { openHandoffItems, parseSessionHandoff } from "./session-handoff.ts";

describe("goal", () => {
  const run = { outcome: "passed", ranAt: 1, durationMs: 2 };
  const goal = (fields: object = {}) => ({ version: 1, objective: "ship", status: "active", ...fields });
  const verified = (lastRun: object) => goal({ verification: { command: "make", lastRun } });

  test("is kept in its own form", () => {
    const given = goal({ objective: "  a\r\nb", verification: { command: " make ", lastRun: run } });
    const parsed = parseSessionGoal(given);
    expect(parsed).toEqual(goal({ objective: "  a\nb", verification: { command: "make", lastRun: run } }));
    // The clone is a different object, so this shows that goals are compared by content.
    expect(parsed && sameGoal(parsed, structuredClone(parsed))).toBe(true);
    expect(parseSessionGoal(goal({ verification: undefined }))).toEqual(goal());
  });

  // Besides wrong values, these cover limits passed by one: 501 code points in a command, 2 ** 53
  // as a time, and 2 ** 31 as an exit code.
  test.each([
    goal({ more: undefined }),
    goal({ version: 2 }),
    goal({ status: "done" }),
    goal({ objective: "x".repeat(4001) }),
    goal({ verification: { command: "a\nb" } }),
    goal({ verification: { command: "x".repeat(501) } }),
    verified({ ...run, ranAt: 2 ** 53 }),
    verified({ ...run, durationMs: 1.5 }),
    verified({ ...run, exitCode: 2 ** 31 }),
  ])("is none when any part is doubtful (%#)", (value) => expect(parseSessionGoal(value)).toBeUndefined());
});

describe("handoff", () => {
  const items = (count: number, state = "open") =>
    Array.from({ length: count }, (_, index) => ({ text: `item ${index}`, state }));
  const handoff = (list: unknown) => parseSessionHandoff({ version: 1, items: list });

  test("keeps its items in order", () => {
    // The text comes back trimmed, and the 19 done items are filtered out.
    const parsed = handoff([{ text: " a ", state: "open" }, ...items(19, "done")]);
    expect(openHandoffItems(parsed)).toEqual([{ text: "a", state: "open" }]);
    expect(openHandoffItems(undefined)).toEqual([]);
  });

  // Two of these lists are only too long: 21 items where 20 are allowed, and 6 open ones where 5
  // are.
  test.each([
    [items(21, "done")],
    [items(6)],
    [
      [
        { text: "a", state: "open" },
        { text: "a ", state: "done" },
      ],
    ],
    [[{ text: "a", state: "open", more: 1 }]],
    [[{ text: "x".repeat(201), state: "open" }]],
    [[]],
  ])("is none when any item is doubtful (%#)", (list) => expect(handoff(list)).toBeUndefined());
});

describe("remote", () => {
  // 32 lowercase hexadecimal digits, the form that a workspace id must have.
  const id = "0123456789abcdef".repeat(2);

  test("a workspace has a folder of its own", () => {
    expect(remoteWorkspaceId(remoteCwd(id))).toBe(id);
    // One digit short, in upper case, and three times too long. Such a folder still counts as
    // remote, but yields no workspace id, and `remoteCwd` refuses to build it.
    for (const odd of [id.slice(1), id.toUpperCase(), id.repeat(3)]) {
      expect(isRemoteCwd(`vorq-remote://${odd}`)).toBe(true);
      expect(remoteWorkspaceId(`vorq-remote://${odd}`)).toBeNull();
      expect(() => remoteCwd(odd)).toThrow("Invalid remote workspace identity.");
    }
  });

  // The extra `more` key is dropped from the result, whereas the goal and handoff parsers refuse
  // unknown keys.
  test.each([
    { kind: "ssh", host: "[::1]", user: "me", identityFile: "~/.ssh/a b", port: 22 },
    { kind: "wsl", distribution: "Ubuntu 24" },
    { kind: "docker", container: "app_1", context: "remote" },
  ])("target %j", (target) => expect(parseRemoteTarget({ ...target, more: 1 })).toEqual(target));

  // Names with a leading dash are refused, as a command line could take them for options. A port
  // must be a number, and 65,536 is one above the highest.
  test.each<[unknown, string]>([
    [{ kind: "ssh", host: "-oProxyCommand=x" }, "Invalid SSH"],
    [{ kind: "ssh", host: "h", user: "-l" }, "Invalid SSH"],
    [{ kind: "ssh", host: "h", port: "22" }, "Invalid SSH"],
    [{ kind: "ssh", host: "h", port: 65_536 }, "Invalid SSH"],
    [{ kind: "wsl", distribution: "--exec" }, "Invalid WSL"],
    [{ kind: "docker", container: ".x" }, "Invalid Docker"],
    [{ kind: "docker", container: "x", context: "a b" }, "Invalid Docker"],
    [{ kind: "ftp" }, "Unsupported"],
    [[], "Invalid remote target"],
  ])("target %j is refused", (target, message) => expect(() => parseRemoteTarget(target)).toThrow(message));

  test("roots are absolute or in the home folder", () => {
    // "~a" is refused because it is neither the home folder nor a path below it.
    for (const root of ["/a", "~", "~/a"]) expect(parseRemoteRoot(root)).toBe(root);
    for (const root of ["a", "~a", ""]) expect(() => parseRemoteRoot(root)).toThrow("absolute remote folder");
  });

  test("a session's link belongs to its folder", () => {
    const target = { kind: "ssh", host: "h" };
    // The empty `serverId` here and the empty `user` below count as not given and are missing from
    // the result.
    const link = { workspaceId: id, sessionId: "s", target, root: "~", serverId: "" };
    const { serverId: _none, ...sound } = link;
    expect(parseRemoteSession({ ...link, target: { ...target, user: "" } }, remoteCwd(id))).toEqual(sound);
    // `replace` changes just the first "0", which gives a valid id of another workspace, so the
    // link doesn't belong to that folder.
    expect(parseRemoteSession(link, remoteCwd(id.replace("0", "1")))).toBeUndefined();
    // `parseRemoteRoot` throws for this relative root, but the link's parser answers undefined.
    expect(parseRemoteSession({ ...link, root: "a" }, remoteCwd(id))).toBeUndefined();
  });
});

test("a full ledger says that it can't be trusted", () => {
  const ledger = new FailClosedValueLedger<number>(2);
  // With room for two, "c" isn't stored but marks the ledger as saturated. "a" can still be
  // changed to 4, because it already has a place.
  ledger.set("a", 1).set("b", 2).set("c", 3).set("a", 4);
  expect([ledger.size, ledger.saturated, ledger.get("a"), ledger.get("c")]).toEqual([2, true, 4, undefined]);
  // Clearing also resets the saturated mark, so the ledger can be used anew.
  ledger.clear();
  expect([ledger.size, ledger.saturated]).toEqual([0, false]);
});
