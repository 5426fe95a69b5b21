/*
 * Gives tests a temporary folder with a store and a project in it, and writes plugins there.
 * `install` goes through the real inspection and registration, so tests start from a registry like
 * the one the host writes.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { registerInstalledPlugin } from "./install/registration.ts";
import { inspectPlugin } from "./package/inspection.ts";

/** A state folder with plugins written by the test. */
export class PluginFolder {
  /**
   * Fields are initialised in this order, so `folder` has to stand before the two paths built from
   * it.
   */
  readonly folder = temporaryFolder();
  readonly store = join(this.folder, "store");
  readonly workspace = join(this.folder, "project");

  constructor() {
    mkdirSync(this.store);
    mkdirSync(this.workspace);
  }

  /** Values other than texts are written as JSON. */
  write(files: Record<string, unknown>): void {
    for (const [name, content] of Object.entries(files)) {
      const file = join(this.folder, name);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, typeof content === "string" ? content : JSON.stringify(content));
    }
  }

  /** A plugin with these files, installed and switched on. */
  install(name: string, files: Record<string, unknown>, marketplace = "shop"): string {
    const place = `store/plugins/cache/${marketplace}/${name}/1.0.0`;
    // The test's files come last, so a manifest of its own replaces this minimal one.
    const all = { ".claude-plugin/plugin.json": { name }, ...files };
    this.write(
      Object.fromEntries(Object.entries(all).map(([path, content]) => [`${place}/${path}`, content])),
    );
    const installPath = join(this.folder, place);
    const plugin = { name, marketplace, installPath, version: "1.0.0" };
    // The files have to be on disk by now, since the inspection reads the servers from them.
    registerInstalledPlugin(this.store, plugin, inspectPlugin(installPath).servers);
    return installPath;
  }
}
