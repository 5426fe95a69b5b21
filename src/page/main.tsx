import "./ui/tokens.css";
import "./ui/base.css";
import "./text/text.css";
import { effect } from "@preact/signals";
import { render } from "preact";
import type { PageBridgeApi } from "../shared/protocol/page-bridge-api.ts";
import { areas } from "./areas.ts";
import { Frame } from "./frame/frame.tsx";
import { keepFresh } from "./frame/keep-fresh.ts";
import { keepFocus } from "./frame/keyboard/keep-focus.ts";
import { listenToKeys } from "./frame/keyboard/keyboard.ts";
import { saveInTime } from "./frame/save-in-time.ts";
import { connectHost, type Host } from "./host/bridge.ts";
import { createSettings, hasModel } from "./store/account/settings.ts";
import { lastingStorage } from "./store/kept/lasting-storage.ts";
import { createLayout } from "./store/kept/layout.ts";
import type { Store } from "./store/kept/storage.ts";
import { createWorkbench, type Workbench, WorkbenchContext } from "./store/workbench.ts";
import { keepListMarks } from "./text/copied-lists.ts";
import { showLanguage } from "./ui/text.ts";

declare const vorq: PageBridgeApi;

// First of all, in this very run of the script: pushes and intents that find no subscriber are lost.
const host = connectHost(vorq);
if (location.hash === "#menubar") showPanel(host);
else showWorkbench(host);

function showWorkbench(host: Host): void {
  const workbench = createWorkbench(host, areas, createLayout(keptStorage(), storage("sessionStorage")));
  showLook(workbench);

  document.addEventListener("DOMContentLoaded", () => {
    const root = document.querySelector("#root");
    if (!root) return;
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
  keepFresh(workbench);
  saveInTime(workbench);
  refuseFileDrops();
  document.addEventListener("copy", keepListMarks);
  beginWithSignIn(workbench);
}

/** The small window behind the icon in the system's bar. */
function showPanel(host: Host): void {
  showLook({ host, settings: createSettings(host) });
  refuseFileDrops();
  document.addEventListener("DOMContentLoaded", async () => {
    const { MenuBar } = await import("./areas/menubar/menubar.tsx");
    const root = document.querySelector("#root");
    if (root) render(<MenuBar host={host} />, root);
  });
}

/** Without a credential there is nothing to do but to get one. */
function beginWithSignIn({ go, settings }: Workbench): void {
  if (hasModel(settings.current.peek())) return;
  go.toTab("settings", "account");
  const stop = effect(() => {
    if (!hasModel(settings.current.value)) return;
    queueMicrotask(() => {
      stop();
      go.toTab("agent");
    });
  });
}

/** A file dropped beside its goal would take the page's place. */
function refuseFileDrops(): void {
  for (const type of ["dragover", "drop"] as const) {
    window.addEventListener(type, (event) => {
      if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "none";
    });
  }
}

/** Language and colours, set before anything is painted. */
function showLook({ host, settings }: Pick<Workbench, "host" | "settings">): void {
  const { systemDark, insetTitleBar, leftButtons = false } = host.bootstrap;
  const root = document.documentElement;
  const showTheme = (isDark: boolean) => {
    root.dataset.theme = isDark ? "dark" : "light";
  };
  showTheme(systemDark);
  root.classList.toggle("inset-title", insetTitleBar);
  root.classList.toggle("left-buttons", leftButtons);
  effect(() => showLanguage(settings.current.value.language));
  host.onShellEvent((event) => {
    if (event.kind === "system-theme") showTheme(event.systemDark);
    if (event.kind !== "full-screen") return;
    // In full screen the window has no buttons to leave room for.
    root.classList.toggle("inset-title", insetTitleBar && !event.fullScreen);
    root.classList.toggle("full-screen", event.fullScreen);
  });
}

/** Scrolled texts leave room for their bar; what stands in line with them needs to know how much. */
function measureScrollbar(): void {
  const probe = document.createElement("div");
  probe.style.cssText =
    "position: fixed; width: 100px; overflow: hidden; scrollbar-width: thin; scrollbar-gutter: stable";
  document.body.append(probe);
  document.documentElement.style.setProperty("--gutter", `${probe.offsetWidth - probe.clientWidth}px`);
  probe.remove();
}

function keptStorage(): Store {
  const kept = storage("localStorage");
  const beginAnew = () => {
    // What waited for the end of a turn stands in the console after a new start.
    storage("sessionStorage")?.clear();
    location.reload();
  };
  return kept && lastingStorage(kept, indexedDB, beginAnew);
}

function storage(kind: "localStorage" | "sessionStorage"): Storage | undefined {
  try {
    return window[kind];
  } catch {
    return undefined;
  }
}
