/*
 * Pins down which remote folders, targets, roots and session links are accepted, and with which
 * message the others are refused. The cases share one valid workspace id and go from the folder
 * text through targets and roots to the whole link, which combines these checks.
 */
import { describe, expect, test } from "vitest";
import {
  isRemoteCwd,
  parseRemoteRoot,
  parseRemoteSession,
  parseRemoteTarget,
  remoteCwd,
  remoteWorkspaceId,
} from "./remote-target.ts";

describe("remote", () => {
  // 32 hexadecimal digits, the shortest id accepted.
  const id = "0123456789abcdef".repeat(2);

  test("a workspace has a folder of its own", () => {
    expect(remoteWorkspaceId(remoteCwd(id))).toBe(id);
    // 31 digits, capital letters and 96 digits each break the id's pattern, yet the prefix alone
    // makes the folder count as remote.
    for (const odd of [id.slice(1), id.toUpperCase(), id.repeat(3)]) {
      expect(isRemoteCwd(`vorq-remote://${odd}`)).toBe(true);
      expect(remoteWorkspaceId(`vorq-remote://${odd}`)).toBeNull();
      expect(() => remoteCwd(odd)).toThrow("Invalid remote workspace identity.");
    }
  });

  // The additional field `more` must vanish, because a target is rebuilt from its known fields
  // instead of being copied.
  test.each([
    { kind: "ssh", host: "[::1]", user: "me", identityFile: "~/.ssh/a b", port: 22 },
    { kind: "wsl", distribution: "Ubuntu 24" },
    { kind: "docker", container: "app_1", context: "remote" },
  ])("target %j", (target) => expect(parseRemoteTarget({ ...target, more: 1 })).toEqual(target));

  // Values that begin with "-" would be read as options by the connecting program; a port must be
  // a number from 1 to 65,535, so the text "22" fails too.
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
    for (const root of ["/a", "~", "~/a"]) expect(parseRemoteRoot(root)).toBe(root);
    for (const root of ["a", "~a", ""]) expect(() => parseRemoteRoot(root)).toThrow("absolute remote folder");
  });

  test("a session's link belongs to its folder", () => {
    const target = { kind: "ssh", host: "h" };
    const link = { workspaceId: id, sessionId: "s", target, root: "~", serverId: "" };
    const { serverId: _none, ...sound } = link;
    // An empty `user` and an empty `serverId` count as missing, so neither is in the result.
    expect(parseRemoteSession({ ...link, target: { ...target, user: "" } }, remoteCwd(id))).toEqual(sound);
    // Only the first "0" is replaced, so the folder is still valid but belongs to another
    // workspace.
    expect(parseRemoteSession(link, remoteCwd(id.replace("0", "1")))).toBeUndefined();
    expect(parseRemoteSession({ ...link, root: "a" }, remoteCwd(id))).toBeUndefined();
  });
});
