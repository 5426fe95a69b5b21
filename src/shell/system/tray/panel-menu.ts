/*
 * Offers a menu on D-Bus, so that another process can draw it. A change flattens the tree of items
 * into one list, whose indexes serve as ids, raises the revision and emits a signal. The panel
 * then fetches the layout, which is built again from the list, and sends back the id of a clicked
 * item, whose action runs here. Ids hold for one revision only, since the next change numbers the
 * items anew.
 */
import * as dbus from "@jellybrick/dbus-next";
import type { MenuItem } from "../../contract.ts";
import { restoreMembers } from "../bus.ts";

type Properties = Record<string, dbus.Variant>;
type Node = [id: number, properties: Properties, children: dbus.Variant<Node>[]];

interface Entry {
  properties: Properties;
  children: number[];
  run?: () => void;
}

/** A menu drawn by the desktop's panel, which asks for the items and reports which one was picked. */
export class PanelMenu extends dbus.interface.Interface {
  Version = 3;
  TextDirection = "ltr";
  Status = "normal";
  IconThemePath: string[] = [];
  /** The index is the item's id; the root has id 0. */
  #items: Entry[] = [];
  /**
   * The menu as JSON text. It starts empty, which no list yields, so even a menu without items
   * gets its root.
   */
  #shown = "";
  #revision = 0;

  constructor(items: MenuItem[]) {
    super("com.canonical.dbusmenu");
    restoreMembers(this);
    this.change(items);
  }

  change(items: MenuItem[]): void {
    const shown = JSON.stringify(items);
    if (shown === this.#shown) return;
    this.#shown = shown;
    this.#items = [];
    // The list must be empty here, so that the wrapping submenu gets id 0.
    this.#add({ kind: "submenu", label: "", items });
    this.#revision++;
    this.LayoutUpdated();
  }

  /**
   * A negative depth never counts down to 0 and so gives the whole tree; depth 1 gives the item
   * and its direct children. The requested property names are ignored, and all properties are
   * sent.
   */
  GetLayout(parent: number, depth: number): [revision: number, layout: Node] {
    return [this.#revision, this.#node(parent, depth)];
  }

  GetGroupProperties(ids: number[]): [id: number, properties: Properties][] {
    const wanted = ids.length > 0 ? ids : this.#items.keys();
    return [...wanted].map((id) => [id, this.#items[id]?.properties ?? {}]);
  }

  GetProperty(id: number, name: string): dbus.Variant {
    return this.#items[id]?.properties[name] ?? new dbus.Variant("s", "");
  }

  Event(id: number, event: string): void {
    if (event === "clicked") this.#items[id]?.run?.();
  }

  EventGroup(events: [id: number, event: string][]): number[] {
    for (const [id, event] of events) this.Event(id, event);
    return [];
  }

  AboutToShow(): boolean {
    return false;
  }

  AboutToShowGroup(): [number[], number[]] {
    return [[], []];
  }

  /**
   * The returned values become the arguments of the signal. Parent 0 means that the whole tree has
   * changed.
   */
  LayoutUpdated(): [revision: number, parent: number] {
    return [this.#revision, 0];
  }

  #add(item: MenuItem): number {
    const entry: Entry = { properties: {}, children: [] };
    // The entry is stored before its children, so a parent's id is lower than theirs. Open, a
    // separator and More with Off inside get 1, 2, 3 and 4.
    const id = this.#items.push(entry) - 1;
    const { properties } = entry;
    if (item.kind === "separator") {
      properties.type = new dbus.Variant("s", "separator");
      return id;
    }
    // A single underscore would make the next letter the item's shortcut.
    properties.label = new dbus.Variant("s", item.label.replaceAll("_", "__"));
    if (item.kind === "submenu") {
      properties["children-display"] = new dbus.Variant("s", "submenu");
      entry.children = item.items.map((child) => this.#add(child));
    } else {
      if (item.enabled === false) properties.enabled = new dbus.Variant("b", false);
      if (item.run) entry.run = item.run;
    }
    return id;
  }

  #node(id: number, depth: number): Node {
    const { properties = {}, children = [] } = this.#items[id] ?? {};
    const shown =
      depth === 0
        ? []
        : children.map((child) => new dbus.Variant("(ia{sv}av)", this.#node(child, depth - 1)));
    return [id, properties, shown];
  }
}

PanelMenu.configureMembers({
  properties: {
    Version: { signature: "u", access: "read" },
    TextDirection: { signature: "s", access: "read" },
    Status: { signature: "s", access: "read" },
    IconThemePath: { signature: "as", access: "read" },
  },
  methods: {
    GetLayout: { inSignature: "iias", outSignature: "u(ia{sv}av)" },
    GetGroupProperties: { inSignature: "aias", outSignature: "a(ia{sv})" },
    GetProperty: { inSignature: "is", outSignature: "v" },
    Event: { inSignature: "isvu" },
    EventGroup: { inSignature: "a(isvu)", outSignature: "ai" },
    AboutToShow: { inSignature: "i", outSignature: "b" },
    AboutToShowGroup: { inSignature: "ai", outSignature: "aiai" },
  },
  signals: { LayoutUpdated: { signature: "ui" } },
});
