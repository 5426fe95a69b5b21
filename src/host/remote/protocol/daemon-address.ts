import { createHash } from "node:crypto";
import { brandId } from "../../../shared/brand/brand-record.ts";

/** Identifies the daemon for one attached folder and its state. Takes real paths. */
export const runtimeWorkspaceKey = (store: string, root: string, workspaceId: string): string =>
  createHash("sha256")
    .update(JSON.stringify([store, root, workspaceId]))
    .digest("hex");

/** The folder with the sockets of one user's daemons. */
export const socketDirectory = (userId: number | string, base = "/tmp") =>
  `${base}/${brandId()}-remote-${userId}`;

export const socketName = (workspaceKey: string) => `${workspaceKey.slice(0, 32)}.sock`;
