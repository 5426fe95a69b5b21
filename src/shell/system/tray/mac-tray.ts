/*
 * Holds a script that shows an icon in the menu bar from a process of its own, and the command
 * that starts it. Input wakes read, which joins it to the unfinished line in rest, cuts off the
 * complete lines and hands each parsed one to change. Clicks and choices go back as words on
 * standard output. The latest menu waits in a variable until a right click or a Control click
 * attaches it for a moment. Read must ask for the next notification each time, or later input
 * would go unnoticed, and target must exist before the first menu is built.
 */
import type { TrayProgram } from "./program-tray.ts";

/**
 * A script in the system's own scripting language, which can use its windows. A method without arguments is called by
 * its mere name, and the numbers come from the system's headers.
 */
const SCRIPT = String.raw`
ObjC.import("AppKit");

const ACCESSORY = 1;
const LENGTH_OF_ICON = -1;
const UTF8 = 4;
const LEFT_UP = 2;
const RIGHT_UP = 4;
const CONTROL = 1 << 18;

const app = $.NSApplication.sharedApplication;
const input = $.NSFileHandle.fileHandleWithStandardInput;
const output = $.NSFileHandle.fileHandleWithStandardOutput;
const speaker = Application.currentApplication();
speaker.includeStandardAdditions = true;
app.setActivationPolicy(ACCESSORY);
const icon = $.NSStatusBar.systemStatusBar.statusItemWithLength(LENGTH_OF_ICON);
const button = icon.button;
let menu = $();
let rest = "";

const say = (...words) => output.writeData($(words.join(" ") + "\n").dataUsingEncoding(UTF8));

const showIcon = ({ black, size, template }) => {
  const png = $.NSData.alloc.initWithBase64EncodedStringOptions(black, 0);
  const picture = $.NSImage.alloc.initWithData(png);
  picture.setSize($.NSMakeSize(size, size));
  picture.setTemplate(template);
  button.setImage(picture);
  say("shown");
};

const menuOf = (entries) => {
  const made = $.NSMenu.alloc.init;
  made.setAutoenablesItems(false);
  for (const { label, number, enabled, items } of entries) {
    if (label === undefined) {
      made.addItem($.NSMenuItem.separatorItem);
      continue;
    }
    const entry = $.NSMenuItem.alloc.initWithTitleActionKeyEquivalent(label, "choose:", "");
    entry.setTarget(target);
    entry.setTag(number);
    entry.setEnabled(enabled);
    if (items) entry.setSubmenu(menuOf(items));
    made.addItem(entry);
  }
  return made;
};

const change = (part) => {
  if (part.icon) showIcon(part.icon);
  if (part.tooltip !== undefined) button.setToolTip(part.tooltip);
  if (part.menu) menu = menuOf(part.menu);
  if (part.notice) {
    const { title, subtitle, body, sound } = part.notice;
    const words = { withTitle: title };
    if (subtitle) words.subtitle = subtitle;
    if (sound) words.soundName = "default";
    speaker.displayNotification(body, words);
  }
};

const read = () => {
  const text = $.NSString.alloc.initWithDataEncoding(input.availableData, UTF8).js;
  // Whoever wanted the icon has ended.
  if (text === "") return app.terminate($());
  const lines = (rest + text).split("\n");
  rest = lines.pop();
  input.waitForDataInBackgroundAndNotify;
  for (const line of lines) change(JSON.parse(line));
};

const click = () => {
  const event = app.currentEvent;
  if (event.type == RIGHT_UP || event.modifierFlags & CONTROL) {
    // An icon that always has its menu would open it at every click.
    icon.setMenu(menu);
    button.performClick($());
    icon.setMenu($());
    return;
  }
  const { origin, size } = button.window.frame;
  // The system counts from the foot of the first screen.
  const height = $.NSScreen.screens.objectAtIndex(0).frame.size.height;
  say("clicked", origin.x, height - origin.y - size.height, size.width, size.height);
};

const choose = (entry) => say("chosen", entry.tag);

const method = (implementation) => ({ types: ["void", ["id"]], implementation });
ObjC.registerSubclass({
  name: "TrayTarget",
  methods: { "read:": method(read), "click:": method(click), "choose:": method(choose) },
});
const target = $.TrayTarget.alloc.init;

button.setTarget(target);
button.setAction("click:");
button.sendActionOn((1 << LEFT_UP) | (1 << RIGHT_UP));
$.NSNotificationCenter.defaultCenter.addObserverSelectorNameObject(
  target, "read:", $.NSFileHandleDataAvailableNotification, input);
input.waitForDataInBackgroundAndNotify;
app.run;
`;

/**
 * The script travels as an argument, which leaves standard input free for the JSON lines. Its raw
 * template keeps \n as a backslash and a letter; a plain template would put real line breaks
 * inside the quoted strings, and the script would not parse. As an example of its sums, a button
 * 24 high at y 1056 on a screen 1080 high is reported at 1080 - 1056 - 24 = 0, the upper edge. The
 * mask for left and right releases is 4 + 16 = 20.
 */
export const MAC_TRAY: TrayProgram = { program: "osascript", words: ["-l", "JavaScript", "-e", SCRIPT] };
