/*
 * Runs the tray script in a separate vm context where the system's objects are simulated, so the
 * test needs neither osascript nor a screen. What the script does ends up in the records that
 * start returns: lines written, notices, the opened menu and the properties of the button. Control
 * goes the other way through tell and call, which run the handlers that the script registered for
 * its target class. The steps of the test share one running script, so their order matters, and
 * the empty input that ends it comes last.
 */
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import { MAC_TRAY } from "./mac-tray.ts";

type Store = Record<string, unknown>;

/** Simulates a system object as the script sees it: after `setTag(3)`, `tag` is 3. */
const native = (store: Store): Store =>
  new Proxy(store, {
    get(_, name: string) {
      // A matcher may ask for a symbol, which exec could not turn into text, hence String. For
      // setToolTip the parts are T and oolTip, which give toolTip; other names find no match and
      // are read from the store.
      const [, first = "", rest = ""] = /^set([A-Z])(.*)/.exec(String(name)) ?? [];
      if (!first) return store[name];
      return (value: unknown) => {
        store[first.toLowerCase() + rest] = value;
      };
    },
  });

const makes = (name: string, make: (...values: never[]) => unknown) => ({ alloc: { [name]: make } });

/** Runs the script with simulated system objects that only record their calls. */
function start() {
  const said: string[] = [];
  const state = { input: "", hasEnded: false, openMenu: undefined as unknown };
  const methods: Record<string, { implementation(from?: unknown): void }> = {};
  const frame = { origin: { x: 900, y: 876 }, size: { width: 30, height: 24 } };
  const button = native({ sendActionOn() {}, window: { frame } });
  const icon = native({ button });
  // The menu is noted during the click, because the script takes it off the icon right afterwards.
  button.performClick = () => {
    state.openMenu = icon.menu;
  };
  const app = native({
    currentEvent: { type: 2, modifierFlags: 0 },
    terminate() {
      state.hasEnded = true;
    },
  });
  const notices: unknown[] = [];
  const system = {
    NSApplication: { sharedApplication: app },
    NSFileHandle: {
      fileHandleWithStandardInput: {
        get availableData() {
          return state.input;
        },
      },
      fileHandleWithStandardOutput: { writeData: (text: string) => said.push(text) },
    },
    NSStatusBar: { systemStatusBar: { statusItemWithLength: () => icon } },
    NSNotificationCenter: { defaultCenter: { addObserverSelectorNameObject() {} } },
    NSScreen: { screens: { objectAtIndex: () => ({ frame: { size: { height: 900 } } }) } },
    // A square size is reduced to its width, so the picture's size can be compared with a plain
    // 22.
    NSMakeSize: (width: number) => width,
    NSString: makes("initWithDataEncoding", (js: string) => ({ js })),
    NSData: makes("initWithBase64EncodedStringOptions", (text: string) => text),
    NSImage: makes("initWithData", (png: string) => native({ png })),
    NSMenu: {
      alloc: {
        // A getter gives each menu its own list. With one shared value, the entries of a submenu
        // would land in its parent too.
        get init() {
          const items: unknown[] = [];
          return native({ items, addItem: (item: unknown) => items.push(item) });
        },
      },
    },
    NSMenuItem: {
      separatorItem: "-",
      ...makes("initWithTitleActionKeyEquivalent", (title: string) => native({ title })),
    },
    TrayTarget: { alloc: { init: "target" } },
  };
  // The script is the last word of the command. Here app.run merely reads a missing property, so
  // the script returns at once and its handlers can be called by hand.
  runInNewContext(MAC_TRAY.words.at(-1) ?? "", {
    $: Object.assign((text?: string) => text && { dataUsingEncoding: () => text }, system),
    ObjC: {
      import() {},
      registerSubclass: (made: { methods: typeof methods }) => Object.assign(methods, made.methods),
    },
    Application: {
      currentApplication: () => ({ displayNotification: (...words: unknown[]) => notices.push(words) }),
    },
  });
  const call = (method: string, from?: unknown) => methods[method]?.implementation(from);
  const tell = (text: string) => {
    state.input = text;
    call("read:");
  };
  return { said, state, button, app, notices, call, tell };
}

test("the icon has its picture, its menu and its place on the screen", () => {
  const { said, state, button, app, notices, call, tell } = start();
  const menu = [{ label: "Open", number: 0, enabled: true }, {}, { label: "More", enabled: true, items: [] }];
  const line = JSON.stringify({ menu });
  // The system may split the input anywhere.
  tell(line.slice(0, 9));
  tell(
    `${line.slice(9)}\n{"tooltip":"2 sess\\u00f5es"}\n{"icon":{"black":"AAA=","size":22,"template":true}}\n`,
  );
  // The tooltip shows that an escaped letter is restored.
  expect(button).toMatchObject({ toolTip: "2 sessões", image: { png: "AAA=", size: 22, template: true } });
  call("click:");
  expect(state.openMenu).toBeUndefined();
  app.currentEvent = { type: 4, modifierFlags: 0 };
  call("click:");
  expect(state.openMenu).toMatchObject({
    items: [{ title: "Open", tag: 0, enabled: true, target: "target" }, "-", { submenu: { items: [] } }],
  });
  call("choose:", { tag: 0 });
  // Opening the menu with the right button wrote no line.
  expect(said).toEqual(["shown\n", "clicked 900 0 30 24\n", "chosen 0\n"]);
  tell('{"notice":{"title":"Done","subtitle":"Fix","body":"3 min","sound":true}}\n');
  expect(notices).toEqual([["3 min", { withTitle: "Done", subtitle: "Fix", soundName: "default" }]]);
  expect(state.hasEnded).toBe(false);
  tell("");
  expect(state.hasEnded).toBe(true);
});
