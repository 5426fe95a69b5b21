import { join } from "node:path";
import { asArray } from "../../shared/text/json-values.ts";
import { readJson, writeJson } from "../state/json-file.ts";
import { storeRoot } from "../state/state-directory.ts";

const lateFile = () => join(storeRoot(), "mcp-late.json");

/**
 * The connectors that did not become ready in time for a turn. The list is stored: otherwise a connector on a network
 * that is away would hold up the first request after every start of the application.
 */
export class LateConnectors extends Set<string> {
  constructor() {
    super();
    for (const name of asArray(readJson(lateFile())) ?? []) if (typeof name === "string") super.add(name);
  }

  override add(name: string): this {
    if (this.has(name)) return this;
    super.add(name);
    writeJson(lateFile(), [...this]);
    return this;
  }

  override delete(name: string): boolean {
    const wasLate = super.delete(name);
    if (wasLate) writeJson(lateFile(), [...this]);
    return wasLate;
  }
}
