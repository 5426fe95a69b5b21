/*
 * Starts the page in one of two forms, chosen by the address's hash: the whole workbench or the
 * small tray panel. Both connect to the host first, apply language and theme, and register their
 * listeners before the document is ready; only then do they render. The settings signal drives the
 * language and the way out of the sign-in, while events from the shell drive the theme and the
 * classes for full screen.
 */
import "./ui/tokens.css";
import "./ui/base.css";
import "./text/text.css";
import { effect } from "@preact/signals";
import { render } from "preact";
import type { PageBridgeApi } from "../shared/protocol/page-bridge-api.ts";
import { areas } from "./areas.ts";
import { guardDoubleClicks } from "./frame/double-clicks.ts";
import { Frame } from "./frame/frame.tsx";
import { keepFresh } from "./frame/keep-fresh.ts";
import { keepFocus } from "./frame/keyboard/keep-focus.ts";
import { listenToKeys } from "./frame/keyboard/keyboard.ts";
import { saveInTime } from "./frame/save-in-time.ts";
import { connectHost, type Host } from "./host/bridge.ts";
import { showLanguage } from "./language.ts";
import { createSettings, hasModel } from "./store/account/settings.ts";
import { carryOver, hostStorage } from "./store/kept/host-storage.ts";
import { createLayout } from "./store/kept/layout.ts";
import { createWorkbench, type Workbench, WorkbenchContext } from "./store/workbench.ts";
import { copyInLight, keepListMarks } from "./text/copied-lists.ts";
import { drawOnlyDrawable, pasteOnlyDrawable } from "./text/drawable.ts";
import { showKeyBesideOne } from "./ui/keyboard/chords.ts";
import { dropRestOfFields } from "./ui/keyboard/drop-rest.ts";

/**
 * Only declares the type; the global itself has to exist before this module runs.
 */
declare const vorq: PageBridgeApi;

// Before anything asynchronous: pushes and intents without a subscriber are lost.
const host = connectHost(vorq);
drawOnlyDrawable();
guardDoubleClicks();
if (location.hash === "#menubar") showPanel(host);
else showWorkbench(host);

function showWorkbench(host: Host): void {
  const kept = hostStorage(host);
  const earlier = storage("localStorage");
  // Has to come before the layout is created from `kept`, so that the values carried over are
  // already there.
  if (earlier) carryOver(earlier, kept);
  const workbench = createWorkbench(host, areas, createLayout(kept, storage("sessionStorage")));
  showLook(workbench);

  // Relies on this module running before the document is ready; a listener added after that event
  // would never be called.
  document.addEventListener("DOMContentLoaded", () => {
    const root = document.querySelector("#root");
    if (!root) return;
    // Needs `document.body`, and comes before rendering so that the first layout already knows
    // `--gutter`.
    measureScrollbar();
    render(
      <WorkbenchContext.Provider value={workbench}>
        <Frame />
      </WorkbenchContext.Provider>,
      root,
    );
  });
  listenToKeys(workbench);
  keepFocus();
  dropRestOfFields();
  keepFresh(workbench);
  saveInTime(workbench);
  refuseFileDrops();
  // Listeners on one target run in the order they were added, so the list marks are handled before
  // `copyInLight`.
  document.addEventListener("copy", keepListMarks);
  document.addEventListener("copy", copyInLight);
  pasteOnlyDrawable();
  beginWithSignIn(workbench);
}

/** The small window that opens from the icon in the system's tray. */
function showPanel(host: Host): void {
  showLook({ host, settings: createSettings(host) });
  refuseFileDrops();
  document.addEventListener("DOMContentLoaded", async () => {
    // Loaded on demand, so the workbench window does not fetch the panel's code.
    const { MenuBar } = await import("./areas/menubar/menubar.tsx");
    const root = document.querySelector("#root");
    if (root) render(<MenuBar host={host} />, root);
  });
}

/** Without a credential, the page begins with the sign-in. */
function beginWithSignIn({ go, settings }: Workbench): void {
  if (hasModel(settings.current.peek())) return;
  go.toTab("settings", "account");
  const stop = effect(() => {
    if (!hasModel(settings.current.value)) return;
    // An effect runs once at once, before `stop` has its value, so calling it directly could
    // throw. The microtask waits until the effect has returned, and also keeps signals read by
    // `toTab` from becoming its dependencies.
    queueMicrotask(() => {
      stop();
      go.toTab("agent");
    });
  });
}

/** A file dropped outside of its target would otherwise be opened in place of the page. */
function refuseFileDrops(): void {
  for (const type of ["dragover", "drop"] as const) {
    window.addEventListener(type, (event) => {
      // The window hears the event after the elements below it, so a target that accepted the file
      // has already prevented the default. Drags without files, such as selected text, pass
      // untouched.
      if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "none";
    });
  }
}

/** Applies language and theme before the first frame is painted. */
function showLook({ host, settings }: Pick<Workbench, "host" | "settings">): void {
  const { systemDark, insetTitleBar, leftButtons = false, keyBesideOne = "`" } = host.bootstrap;
  showKeyBesideOne(keyBesideOne);
  const root = document.documentElement;
  const showTheme = (isDark: boolean) => {
    root.dataset.theme = isDark ? "dark" : "light";
  };
  showTheme(systemDark);
  root.classList.toggle("inset-title", insetTitleBar);
  root.classList.toggle("left-buttons", leftButtons);
  // Runs at once, so the language is set before anything renders, and again whenever the settings
  // change.
  effect(() => showLanguage(settings.current.value.language));
  host.onShellEvent((event) => {
    if (event.kind === "system-theme") showTheme(event.systemDark);
    if (event.kind !== "full-screen") return;
    // In full screen the window has no buttons that need room.
    root.classList.toggle("inset-title", insetTitleBar && !event.fullScreen);
    root.classList.toggle("full-screen", event.fullScreen);
  });
}

/** Measures the scroll bar, for elements that have to align with scrolled text. */
function measureScrollbar(): void {
  const probe = document.createElement("div");
  // The stable gutter keeps room for a thin scroll bar although none is drawn. If that takes 11 of
  // the 100 pixels, `clientWidth` is 89 and `--gutter` becomes 11px; with overlay scroll bars it
  // is 0px.
  probe.style.cssText =
    "position: fixed; width: 100px; overflow: hidden; scrollbar-width: thin; scrollbar-gutter: stable";
  document.body.append(probe);
  document.documentElement.style.setProperty("--gutter", `${probe.offsetWidth - probe.clientWidth}px`);
  probe.remove();
}

function storage(kind: "localStorage" | "sessionStorage"): Storage | undefined {
  // Merely reading the property can throw when the browser denies storage, so the read itself
  // stands inside the `try`.
  try {
    return window[kind];
  } catch {
    return undefined;
  }
}
