/*
 * Plays the host's side of the page bridge from a recording. A request is logged, then answered by
 * the recording or, failing that, by the usual answers. Recorded functions also receive `play`,
 * with which they can send pushes and events or change settings while they answer. The current
 * settings are shared by `play.change` and the two settings requests. Timed events start with the
 * first push listener, so the page has to subscribe before it sees any.
 */
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import type { PageBridgeApi } from "../../shared/protocol/page-bridge-api.ts";
import type { HostMethod } from "../../shared/protocol/requests.ts";
import type { ShellEvent } from "../../shared/protocol/shell-protocol.ts";
import type { PublicDesktopSettings } from "../../shared/settings/settings.ts";
import type { Play, Recording } from "./recording.ts";

/** A request sent by the page, for tests. */
interface Call {
  method: string;
  params: unknown;
}

/** Replaces the host by a recording. Requests without a recorded answer fail with their name. */
export function playRecording(recording: Recording): PageBridgeApi & { calls: Call[]; play: Play } {
  const calls: Call[] = [];
  const pushes = new Set<(push: BridgePush) => void>();
  const events = new Set<(event: ShellEvent) => void>();
  // Replaced by a new object at each change, never altered in place. `bootstrap` therefore keeps
  // the settings from the start, and later ones are seen only through the settings requests.
  let settings: PublicDesktopSettings = { ...SETTINGS, ...recording.settings };

  const play: Play = {
    push: (push) => {
      for (const listener of pushes) listener(push);
    },
    tell: (event) => {
      for (const listener of events) listener(event);
    },
    change: (changed) => {
      settings = { ...settings, ...changed };
    },
    wait: (ms) => new Promise((done) => setTimeout(done, ms)),
  };
  const usual: Recording["answers"] = {
    ...USUAL_ANSWERS,
    "app/settings/get": () => ({ settings }),
    "app/settings/save": ({ patch }) => {
      settings = { ...settings, ...patch };
      // Saving "dark" tells the page `systemDark: true` before the answer arrives. Saving "system"
      // sends no event, so the page keeps the look it has.
      if (patch.theme && patch.theme !== "system") {
        play.tell({ kind: "system-theme", systemDark: patch.theme === "dark" });
      }
      return { settings };
    },
  };
  const answer = async (method: string, params: unknown): Promise<unknown> => {
    // Logged before the answer is looked up, so `calls` also holds the requests that fail.
    calls.push({ method, params });
    const name = method as HostMethod;
    // The recording goes first, so it can replace even the settings requests. A recorded null
    // counts as no answer here and falls through to the usual one.
    const recorded = recording.answers[name] ?? usual[name];
    if (recorded === undefined) {
      // Also written to the console, since a caller may swallow the rejected promise.
      console.error(`The recording has no answer for "${method}".`);
      throw new Error(`The recording has no answer for "${method}".`);
    }
    // A function runs anew for each request, while a plain value is the same object every time.
    return typeof recorded === "function" ? recorded(params as never, play) : recorded;
  };
  const begin = () => {
    for (const { ms, push, event } of recording.later ?? []) {
      setTimeout(() => {
        // Goes to whoever listens when the time is up. An entry with both parts delivers its push
        // first.
        if (push) play.push(push);
        if (event) play.tell(event);
      }, ms);
    }
  };
  // Both channels share one `answer`, so `calls` keeps their requests in one common order. That
  // works because no method name stands in both tables.
  return {
    request: answer,
    app: answer,
    onPush: (listener) => {
      // Recorded times count from the first listener.
      if (pushes.size === 0) begin();
      // Added only after the check, which would otherwise never find the set empty. Even an entry
      // at 0 ms reaches this listener, since timers run after the current code.
      pushes.add(listener);
      return () => pushes.delete(listener);
    },
    // Does not start the recorded times; events told before this are not kept for later.
    onShellEvent: (listener) => {
      events.add(listener);
      return () => events.delete(listener);
    },
    bootstrap: {
      settings,
      auth: {
        signingIn: false,
        userCode: "",
        verificationUrl: "",
        error: null,
        errorKind: null,
        revision: 0,
      },
      platform: "linux",
      systemDark: false,
      insetTitleBar: false,
      customTitleBar: true,
      version: "0.0.0",
      ...recording.bootstrap,
    },
    filePath: async () => "",
    takeBytes: () => undefined,
    terminal: notRecorded("terminal", recording.terminal),
    browser: notRecorded("browser", recording.browser),
    calls,
    play,
  };
}

function notRecorded<T extends object>(name: string, recorded: Partial<T> = {}): T {
  return new Proxy(recorded as T, {
    // Reading an unrecorded member gives a function that throws only when called. The page can
    // thus pass the whole API around, and a test fails just where it uses something unrecorded.
    get: (known, member) =>
      Reflect.get(known, member) ??
      (() => {
        throw new Error(`The recording has no ${name}.${String(member)}.`);
      }),
  });
}

const SETTINGS: PublicDesktopSettings = {
  baseUrl: "https://gateway.example/api",
  model: "",
  theme: "system",
  language: "pt-BR",
  permissionMode: "auto",
  verificationUrlOverride: "",
  defaultVerificationUrl: "https://gateway.example/device",
  agentPanes: 1,
  toolsExpandedByDefault: false,
  cloudSessionsEnabled: false,
  webLinkDestination: "system",
  devLinkDestination: "system",
  microphoneId: "",
  shortcutOverrides: {},
  turnNotifications: "unfocused",
  permissionNotifications: true,
  questionNotifications: true,
  sendShortcut: "enter",
  followUpBehavior: "queue",
  sessionUser: { name: "Ana Ribeiro", email: "ana@example.com" },
  hasSession: true,
  hasApiKey: false,
};

/** Answers that every window needs. */
const USUAL_ANSWERS: Recording["answers"] = {
  "sessions/list": { sessions: [] },
  "sessions/setModes": {},
  "app/shell/sessions": {
    snapshot: { sessions: [], total: 0, running: 0, unseen: 0, waiting: 0, unseenFailed: 0 },
  },
  "app/shell/activity": { activities: {} },
  "app/shell/visible": {},
  "app/window/keep": {},
  "app/sessions/chapters": { chapters: [] },
  "app/chrome/menu": {},
  "app/folders/apps": { apps: [] },
  "app/updates/state": { revision: 0, status: "idle", version: null, progress: null, error: null },
  "app/budgets/list": { summary: null },
  "harness/providers/list": { providers: [] },
  "models/list": { models: ["sonda-3-grande", "sonda-3-leve"], localModels: [] },
  "workspace/recents": { dirs: [] },
  "app/git/worktrees": { worktrees: [] },
  "app/git/branches": { branches: [] },
  "app/remote/list": { workspaces: [] },
  "git/info": {},
  "git/branches": { branches: [] },
};
