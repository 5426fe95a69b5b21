/*
 * Defines the browser actions an agent can ask for and turns the raw arguments of a call into a
 * typed BrowserAction, or throws. ACTION_KEYS is the centre: it says which names exist, which keys
 * each takes, and what the error message lists. parseBrowserAction looks up the name, refuses
 * unknown keys, checks every expected key by its own rule and then adds the session. The work is
 * strict and changes no value: nothing is trimmed, rounded or filled in.
 */
import { asArray, asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { hasOnlyKeys, isIntegerBetween } from "./arguments.ts";

const MAX_NAME = 256;
const MAX_URL = 2048;
const MAX_TEXT = 32_000;
const MAX_VALUES = 100;
const MAX_VALUE = 512;
const MAX_KEY = 64;
const MAX_SCROLL = 10_000;
export const MAX_IMAGE_SIDE = 8192;
/**
 * The lowest and highest CSS pixels for resize_viewport, both included. The tool schema in
 * browser.ts spreads the same pairs, so the two cannot drift apart.
 */
export const VIEWPORT: Readonly<Record<"width" | "height", readonly [number, number]>> = {
  width: [240, 2560],
  height: [200, 1800],
};

/** An element of the last reading of a page. */
export interface ReferenceTarget {
  ref: string;
  /**
   * The reading that the reference belongs to. Here it need only be a whole number from 0 up;
   * whether it is still current is not checked at this point.
   */
  revision: number;
  frameId?: string;
}

/** A pixel of the last screenshot. */
export interface CoordinateTarget {
  x: number;
  y: number;
  revision: number;
  /**
   * The size of the screenshot that the agent looked at, which sets the upper limits for x and y.
   */
  screenshotWidth: number;
  screenshotHeight: number;
}

/** An action in the browser session of the conversation that asks for it. */
export type BrowserAction = { sessionId: string } & (
  | { action: "attach_session"; tabId?: string }
  | { action: "list_tabs" | "release_session" }
  | { action: "open_tab"; url: string }
  | { action: "close_tab" | "reload" | "read_page" | "screenshot" | "read_console"; tabId: string }
  | { action: "navigate"; tabId: string; url: string }
  | { action: "click"; tabId: string; target: ReferenceTarget | CoordinateTarget }
  | { action: "fill"; tabId: string; target: ReferenceTarget; text: string }
  | { action: "select_option"; tabId: string; target: ReferenceTarget; values: string[] }
  | { action: "set_checked"; tabId: string; target: ReferenceTarget; checked: boolean }
  | { action: "press_key"; tabId: string; key: string }
  | { action: "scroll"; tabId: string; x: number; y: number }
  | { action: "resize_viewport"; tabId: string; width: number; height: number }
);
type BrowserActionName = BrowserAction["action"];

/** The arguments of each action. All are required except the tab for `attach_session`. */
export const ACTION_KEYS: Readonly<Record<BrowserActionName, readonly string[]>> = {
  attach_session: ["tabId"],
  list_tabs: [],
  release_session: [],
  open_tab: ["url"],
  close_tab: ["tabId"],
  reload: ["tabId"],
  navigate: ["tabId", "url"],
  read_page: ["tabId"],
  screenshot: ["tabId"],
  read_console: ["tabId"],
  click: ["tabId", "target"],
  fill: ["tabId", "target", "text"],
  select_option: ["tabId", "target", "values"],
  set_checked: ["tabId", "target", "checked"],
  press_key: ["tabId", "key"],
  scroll: ["tabId", "x", "y"],
  resize_viewport: ["tabId", "width", "height"],
};

/** Checks a call's arguments strictly. The session is set by the host, never by the agent. */
export function parseBrowserAction(rawArgs: unknown, sessionId: string): BrowserAction {
  const args = asRecord(rawArgs);
  const name = args?.action;
  if (!args || !isActionName(name)) throw invalidArguments();
  const keys = ACTION_KEYS[name];
  // A missing key arrives as undefined and fails its rule, so read_page without tabId is refused.
  // The first half exempts attach_session, whose tab may be left out but must be valid when given.
  const isValid = (key: string) =>
    (name === "attach_session" && args[key] === undefined) || isValidArgument(key, args[key], name);
  if (!hasOnlyKeys(args, ["action", ...keys]) || !keys.every(isValid)) throw invalidArguments(name);
  // The clone keeps later changes to the caller's nested target or values from reaching an action
  // that was already checked. A sessionId in the call was refused above as an unknown key.
  return { ...structuredClone(args), sessionId } as BrowserAction;
}

/** Whether the action changes something on the page, as if the person had done it. */
export function changesPage({ action }: BrowserAction): boolean {
  // This list decides both what plan mode refuses and what needs permission outside always-ask and
  // bypass. An action that operates page controls must be added here, or it would run in plan
  // mode.
  return ["click", "fill", "select_option", "set_checked", "press_key"].includes(action);
}

function isActionName(value: unknown): value is BrowserActionName {
  // Object.hasOwn passes over inherited names: with `in`, "toString" would count as an action.
  return typeof value === "string" && Object.hasOwn(ACTION_KEYS, value);
}

function isValidArgument(key: string, value: unknown, action: BrowserActionName): boolean {
  switch (key) {
    case "tabId":
      return isName(value, MAX_NAME);
    case "url":
      return isWebAddress(value);
    case "text":
      // Empty text is allowed, since filling with it clears a field. The limit counts UTF-16
      // units, not bytes.
      return typeof value === "string" && value.length <= MAX_TEXT;
    case "values": {
      const values = asArray(value) ?? [];
      return values.length > 0 && values.length <= MAX_VALUES && values.every(isOptionValue);
    }
    case "checked":
      return typeof value === "boolean";
    case "key":
      return isName(value, MAX_KEY);
    case "x":
    case "y":
      return isNumberBetween(value, -MAX_SCROLL, MAX_SCROLL);
    case "width":
    case "height":
      return isIntegerBetween(value, ...VIEWPORT[key]);
    // Of the keys in ACTION_KEYS only `target` gets here. A new key without a case of its own
    // would be checked as a target.
    default:
      return isTarget(asRecord(value), action === "click");
  }
}

function isTarget(target: JsonRecord | null, mayBeCoordinate: boolean): boolean {
  if (!target || !isIntegerBetween(target.revision, 0, Number.MAX_SAFE_INTEGER)) return false;
  // The presence of ref alone picks the kind, so a target with both ref and x is held to the
  // element's keys and refused.
  if ("ref" in target) {
    const { ref, frameId } = target;
    const isFrameValid = frameId === undefined || isName(frameId, MAX_NAME);
    return isName(ref, MAX_NAME) && isFrameValid && hasOnlyKeys(target, ["ref", "revision", "frameId"]);
  }
  // The sizes are checked before x and y because they form their limits. With a width of 10, x may
  // be 0 to 9, fractions such as 8.5 included; 10 is refused.
  const { x, y, screenshotWidth, screenshotHeight } = target;
  return (
    mayBeCoordinate &&
    hasOnlyKeys(target, ["x", "y", "revision", "screenshotWidth", "screenshotHeight"]) &&
    isIntegerBetween(screenshotWidth, 1, MAX_IMAGE_SIDE) &&
    isIntegerBetween(screenshotHeight, 1, MAX_IMAGE_SIDE) &&
    isNumberBetween(x, 0, screenshotWidth - 1) &&
    isNumberBetween(y, 0, screenshotHeight - 1)
  );
}

function isWebAddress(value: unknown): boolean {
  // canParse comes first because new URL throws on text such as "/relative", which has no base
  // here.
  if (!isName(value, MAX_URL) || !URL.canParse(value)) return false;
  const { protocol, username, password } = new URL(value);
  return (protocol === "http:" || protocol === "https:") && username === "" && password === "";
}

function isName(value: unknown, maximum: number): value is string {
  return typeof value === "string" && value !== "" && value.length <= maximum && !value.includes("\0");
}

/**
 * The value of an option may be empty, which isName refuses.
 */
const isOptionValue = (value: unknown) => value === "" || isName(value, MAX_VALUE);

function isNumberBetween(value: unknown, minimum: number, maximum: number): boolean {
  // NaN fails both comparisons and the infinities fall outside finite limits, so no separate test
  // is needed.
  return typeof value === "number" && value >= minimum && value <= maximum;
}

/** Tells the agent what the action takes, which the tool's schema doesn't. */
function invalidArguments(name?: BrowserActionName): Error {
  const keys = name ? ACTION_KEYS[name] : [];
  // A bad list_tabs call reads "list_tabs takes no arguments."; without a known action name only
  // the general sentence remains.
  const taken = name ? ` ${name} takes ${keys.join(", ") || "no arguments"}.` : "";
  const address = keys.includes("url") ? " The url begins with http:// or https://." : "";
  return new Error(`Invalid browser_use arguments.${taken}${address}`);
}
