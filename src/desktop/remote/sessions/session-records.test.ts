/*
 * Runs RemoteSessionRecords on a real registry store in a temporary folder, with one fixed
 * workspace in place of the connections. The tests write sessions down, either singly or from a
 * host's list, and then read the registry back. They check which sessions, titles, former ids and
 * pins remain, also once sessions go on under other ids.
 */
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../host/files/temporary-folder.fixture.ts";
import { formerIdsOf } from "../../../host/sessions/registry-entry.ts";
import { createRegistryStore } from "../../../host/sessions/registry-store.ts";
import { remoteCwd } from "../../../shared/sessions/remote-target.ts";
import { remoteSessionId } from "./session-ids.ts";
import { RemoteSessionRecords } from "./session-records.ts";

const id = "a".repeat(32);
const there = (sessionId: string, formerIds: string[] = []) => ({
  ...{ sessionId, formerIds, title: "", cwd: "", running: false },
});

/** `left`: the drafts that were on their way to the host when the program last ended. */
function known(left: string[] = []) {
  const registry = createRegistryStore({ file: join(temporaryFolder(), "sessions.json") });
  const target = { kind: "ssh", host: "estufa" } as const;
  // It has no serverId, so an entry that is written again is held against its root alone.
  const workspace = {
    id,
    cwd: remoteCwd(id),
    root: "~/dados",
    label: "",
    status: "connected",
    target,
  } as const;
  // The records look drafts up by their hashed desktop ids, so the plain draft ids are turned into
  // those first.
  const working = () => left.map((draftId) => remoteSessionId(id, draftId));
  // Still moves the entries in the store, while its calls can be counted.
  const moveRegistryEntries = vi.fn(registry.moveRegistryEntries);
  const access = { ...registry, moveRegistryEntries };
  return {
    ...{ registry, moveRegistryEntries },
    records: new RemoteSessionRecords(access, { get: () => workspace, working }, Date.now),
  };
}

test("a session that the person goes on with is not put away with the one that it took the place of", () => {
  const { registry, records } = known();
  const [old, next] = ["old", "new"].map((name) => records.write(id, name, undefined));
  registry.setSessionArchived(old ?? "", true);
  // The old one is archived and the new one is listed already, so nothing moves and the archived
  // mark stays behind.
  expect(records.followIds(id, [there("new", ["old"])])).toEqual([]);
  expect(registry.getEntry(next ?? "")?.archived).toBeUndefined();
});

test("a page can tell by its draft's id that its request began at the host, which can name no other draft", () => {
  const { registry, records } = known(["draft-1"]);
  // The id with a control character has to be dropped before the lookup, since remoteSessionId
  // throws on it. Of the others, only draft-1 was on its way.
  records.writeAll(id, [there("new", ["draft-1", "draft-refused", "draft-\u0001", "a-session-here"])]);
  const [entry] = registry.readRegistry().values();
  expect(entry && formerIdsOf(entry)).toEqual(["draft-1"]);
});

test("a host can't fill the list, which also holds this machine's sessions", () => {
  // All are on their way, or they would be dropped before the entry is measured. At seven
  // characters or more each, they far exceed the 2000 that an entry may take.
  const drafts = Array.from({ length: 1000 }, (_, nth) => `draft-${nth}`);
  const { registry, records } = known(drafts);
  const sessions = [there("usual"), there("large", drafts)];
  expect(records.writeAll(id, sessions)).toEqual([sessions[0]]);
  expect(registry.readRegistry().size).toBe(1);
});

test("a session that begins while this program starts anew gets its title as soon as the host tells it", () => {
  const { registry, records } = known();
  // The empty title may be replaced, the second one then stays.
  for (const title of ["", "Open the shop", "Another"]) records.writeAll(id, [{ ...there("begun"), title }]);
  expect([...registry.readRegistry().values()].map(({ title }) => title)).toEqual(["Open the shop"]);
});

test("a session gets the name of its first request anew when that is edited", () => {
  const { registry, records } = known();
  const titles = ["one", "two", "another"].map((prompt, nth) => {
    // The turn indexes are 0, 1, 0: the last write is a first turn of a known session, so its
    // prompt becomes the title.
    const turn = { draftId: "d", turnId: `${nth}`, cwd: "", prompt, turnIndex: nth % 2 };
    return registry.getEntry(records.write(id, "s", turn))?.title;
  });
  expect(titles).toEqual(["one", "one", "another"]);
});

test("hundreds of sessions that go on under other ids are written down in one go, with what is known of them", () => {
  const { registry, records, moveRegistryEntries } = known();
  const numbers = Array.from({ length: 300 }, (_, index) => index);
  const before = records.writeAll(
    id,
    numbers.map((number) => there(`old${number}`)),
  );
  const [first = ""] = registry.readRegistry().keys();
  registry.setSessionPinned(first, true);
  // The host has listed this one under its new id already.
  records.write(id, "new0", undefined);
  const moved = records.followIds(
    id,
    numbers.map((number) => there(`new${number}`, [`old${number}`])),
  );
  // Of 301 entries, old0 merges into the listed new0 and brings its pin along, which leaves 300.
  expect([moved.length, moveRegistryEntries.mock.calls.length]).toEqual([before.length, 1]);
  const after = registry.readRegistry();
  expect([after.size, after.get(moved[0]?.[1] ?? "")?.pinned]).toEqual([300, true]);
});
