import { createHash } from "node:crypto";
import { mkdirSync, readFileSync, realpathSync } from "node:fs";
import { leaveOutOpenFolders } from "../host/environment/folder-lists.ts";
import { passOnSystemTrust } from "../host/http/system-trust.ts";
import { runtimeWorkspaceKey, socketDirectory, socketName } from "../host/remote/protocol/daemon-address.ts";
import { REMOTE_NODE_MAJOR } from "../host/remote/protocol/versions.ts";
import { binaryName } from "../shared/brand/brand-record.ts";
import { parseRuntimeArguments } from "./arguments.ts";
import { joinDaemon } from "./daemon/join-daemon.ts";
import { claimFolder, socketFolder } from "./daemon/own-folders.ts";

/** The system cuts longer socket names. */
const MAX_ENDPOINT_BYTES = 103;

const [, program = "", ...argv] = process.argv;
// Agents end a project's servers with "pkill node". The arguments tell whose daemon this is.
process.title = [binaryName(), ...argv].join(" ");
passOnSystemTrust();
leaveOutOpenFolders();
run()
  .catch((error) => {
    const message = error instanceof Error ? error.message : "";
    process.stderr.write(`${message || "The remote runtime failed."}\n`);
    process.exitCode = 1;
  })
  .then(() => {
    // Exits a daemon even if its agents have left something open. The other mode still has to write its output.
    if (argv.includes("--daemon")) process.exit();
    process.stdin.destroy();
  });

async function run(): Promise<void> {
  if (Number(process.versions.node.split(".")[0]) !== REMOTE_NODE_MAJOR) {
    throw new Error(`The remote runtime requires Node.js ${REMOTE_NODE_MAJOR}.`);
  }
  const { isDaemon, ...wanted } = parseRuntimeArguments(argv);
  const root = realpathSync(wanted.root);
  mkdirSync(wanted.store, { recursive: true, mode: 0o700 });
  const store = realpathSync(wanted.store);
  if (!claimFolder(store)) throw new Error("The remote runtime store is not owned by this user.");
  const workspaceKey = runtimeWorkspaceKey(store, root, wanted.workspaceId);
  const sockets = socketFolder(socketDirectory(process.getuid?.() ?? "user"), store);
  const endpoint = `${sockets}/${socketName(workspaceKey)}`;
  if (Buffer.byteLength(endpoint) > MAX_ENDPOINT_BYTES) {
    throw new Error("The temporary directory is too long for the remote runtime socket.");
  }
  const build = createHash("sha256").update(readFileSync(program)).digest("hex");
  const place = { ...wanted, root, store, workspaceKey, endpoint, build };
  if (!isDaemon) return joinDaemon(place, program);
  // Loaded late, since it contains the whole host, which is not needed to join a running daemon.
  const { runDaemon } = await import("./daemon/daemon.ts");
  await runDaemon(place);
}
