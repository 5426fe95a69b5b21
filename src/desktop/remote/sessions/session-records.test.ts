import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../host/files/temporary-folder.fixture.ts";
import { createRegistryStore } from "../../../host/sessions/registry-store.ts";
import { remoteCwd } from "../../../shared/sessions/remote-target.ts";
import { RemoteSessionRecords } from "./session-records.ts";

test("a session that the person goes on with is not put away with the one that it took the place of", () => {
  const registry = createRegistryStore({ file: join(temporaryFolder(), "sessions.json") });
  const id = "a".repeat(32);
  const target = { kind: "ssh", host: "estufa" } as const;
  const workspace = {
    id,
    cwd: remoteCwd(id),
    root: "~/dados",
    label: "",
    status: "connected",
    target,
  } as const;
  const records = new RemoteSessionRecords(registry, { get: () => workspace }, Date.now);
  const [old, next] = ["old", "new"].map((name) => records.write(id, name, undefined));
  registry.setSessionArchived(old ?? "", true);
  const there = { sessionId: "new", formerIds: ["old"], title: "", cwd: "", running: false };
  expect(records.followIds(id, [there])).toEqual([]);
  expect(registry.getEntry(next ?? "")?.archived).toBeUndefined();
});
