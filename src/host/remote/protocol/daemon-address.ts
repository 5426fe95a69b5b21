import { createHash } from "node:crypto";
import { brandId } from "../../../shared/brand/brand-record.ts";

/** Names the daemon of one attached folder, and its state. Takes real paths. */
export const runtimeWorkspaceKey = (store: string, root: string, workspaceId: string): string =>
  createHash("sha256")
    .update(JSON.stringify([store, root, workspaceId]))
    .digest("hex");

/** Where the daemons of one user listen. */
export const socketDirectory = (userId: number | string, base = "/tmp") =>
  `${base}/${brandId()}-remote-${userId}`;

export const socketName = (workspaceKey: string) => `${workspaceKey.slice(0, 32)}.sock`;
