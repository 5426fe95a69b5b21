/*
 * Builds the list of actions that the palette searches, from the workbench's present state. Most
 * begin as an `IntentAction`, which names a shell intent instead of carrying a function;
 * `actionsOf` drops those that no area handles and turns the rest into calls of `carryOut`.
 * Panels, themes, the language and settings pages bring their own `act`. The builders read
 * signals, so a computed value that calls `actionsOf` is worked out again when the settings or the
 * place change.
 */
import type { SettingsPatch } from "../../../shared/protocol/requests.ts";
import type { ShellIntent } from "../../../shared/shortcuts/shell-intent.ts";
import { paneLayoutLabel, SHELL_BINDINGS, shellChord } from "../../../shared/shortcuts/shortcuts.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { shellCopy } from "../../language.ts";
import { panelsOf, type Workbench } from "../../store/workbench.ts";
import type { IconName } from "../../ui/icons.tsx";
import { texts } from "./texts.ts";

/** An action that the palette offers. */
export interface Action {
  /**
   * Also identifies the action in the palette, which builds the row's key from it, so two actions
   * offered together need different labels.
   */
  label: string;
  icon: IconName;
  /** Its area, or its object. */
  detail: string;
  /**
   * Shown in place of `detail` when it is set; with null or nothing the detail appears.
   */
  chord?: string | null;
  /** Other words by which it can be found. */
  keywords?: string;
  /**
   * Returns nothing to wait for, so an action that can fail must report the failure itself.
   */
  act: () => void;
}

const PANE_COUNTS = [1, 2, 3, 4];

/** The actions that are possible now, without those of missing areas. */
export function actionsOf(workbench: Workbench): Action[] {
  const { areas, go } = workbench;
  const intents: IntentAction[] = [
    ...creations(),
    ...bindings(workbench),
    ...layouts(),
    ...others(workbench),
  ];
  // Each settings area becomes an action of its own. The general settings keywords are added to
  // the area's, so a search for settings finds the pages too.
  const pages = areas.flatMap((area): Action[] =>
    area.kind === "settings"
      ? [
          {
            label: area.title(),
            icon: "gear",
            detail: texts.settings(),
            keywords: `${shellCopy.paletteKeywordsSettings()} ${area.keywords ?? ""}`,
            act: () => go.toTab("settings", area.id),
          },
        ]
      : [],
  );
  // This order is kept among equally good matches, since `entriesFor` only filters and splits the
  // list. `intent` is taken out before the spread, so the result has just the fields of an
  // `Action`.
  return [
    ...intents
      .filter(({ intent }) => isOffered(workbench, intent))
      .map(({ intent, ...action }) => ({ ...action, act: () => void workbench.carryOut(intent) })),
    ...panels(workbench),
    ...themeActions(workbench),
    languageAction(workbench),
    ...pages,
  ];
}

type IntentAction = Omit<Action, "act"> & { intent: ShellIntent };

function isOffered({ areas }: Workbench, intent: ShellIntent): boolean {
  // A tab needs a main area that shows it, while other intents need a commands area with an entry
  // for their kind.
  if (intent.kind === "tab") return areas.some((area) => area.kind === "main" && area.tab === intent.tab);
  return areas.some((area) => area.kind === "commands" && area.intents[intent.kind]);
}

const creations = (): IntentAction[] => [
  {
    label: shellCopy.paletteNewAgentSession(),
    icon: "plus",
    detail: shellCopy.paletteNewAgentSessionDetail(),
    chord: "CmdOrCtrl+N",
    keywords: shellCopy.paletteKeywordsNewAgentSession(),
    intent: { kind: "newSession" },
  },
  {
    label: shellCopy.paletteChooseFolder(),
    icon: "folder",
    detail: shellCopy.paletteChooseFolderDetail(),
    chord: "CmdOrCtrl+O",
    keywords: shellCopy.paletteKeywordsChooseFolder(),
    intent: { kind: "chooseFolder" },
  },
  {
    label: shellCopy.paletteNewConversation(),
    icon: "plus",
    detail: shellCopy.paletteNewConversationDetail(),
    keywords: shellCopy.paletteKeywordsNewConversation(),
    intent: { kind: "newConversation" },
  },
];

/** All actions with a key combination, under their usual names. */
function bindings({ settings }: Workbench): IntentAction[] {
  // The palette's own binding is left out, as the list is shown inside it. The extras are spread
  // last so that they can replace the label or icon: "sidebar" gets its own icon instead of
  // "right". An id without extras spreads undefined, which adds nothing.
  return SHELL_BINDINGS.filter(({ id }) => id !== "palette").map((binding) => ({
    label: binding.label,
    icon: "right",
    detail: binding.group === "panes" ? shellCopy.panes() : shellCopy.paletteGroupNavigation(),
    chord: shellChord(binding.id, settings.current.value.shortcutOverrides),
    intent: binding.intent,
    ...BINDINGS[binding.id]?.(),
  }));
}

/**
 * Keyed by binding id. The values are functions, so the wording is looked up when the list is
 * built and not when the module loads.
 */
const BINDINGS: Record<string, () => Partial<Pick<Action, "label" | "icon" | "keywords">>> = {
  "tab.chat": () => ({ keywords: shellCopy.paletteKeywordsChat() }),
  "tab.agent": () => ({ keywords: shellCopy.paletteKeywordsAgent() }),
  "tab.settings": () => ({ icon: "gear", keywords: shellCopy.paletteKeywordsSettings() }),
  "tab.schedules": () => ({ icon: "clock", keywords: shellCopy.paletteKeywordsSchedules() }),
  historyBack: () => ({ icon: "left" }),
  sidebar: () => ({ icon: "sidebar" }),
  terminal: () => ({ icon: "terminal", keywords: shellCopy.paletteKeywordsTerminal() }),
  shortcuts: () => ({ icon: "list", label: shellCopy.shortcutsItem() }),
  closePane: () => ({ icon: "cross", keywords: shellCopy.paletteKeywordsClosePane() }),
};

const layouts = (): IntentAction[] =>
  PANE_COUNTS.map((count) => ({
    label: paneLayoutLabel(count),
    icon: "panel",
    detail: shellCopy.panes(),
    keywords: shellCopy.paletteKeywordsLayout(count),
    intent: { kind: "paneCount", count },
  }));

/** The panels beside the visible session. The terminal is missing, since it has a key combination. */
const panels = (workbench: Workbench): Action[] =>
  panelsOf(workbench)
    .filter(({ id }) => !SHELL_BINDINGS.some((binding) => binding.id === id))
    .map(({ id, icon, title }) => ({
      label: title(),
      icon,
      detail: texts.sidePanel(),
      // Selects the panel directly in the layout, without an intent, so `isOffered` doesn't apply
      // to it.
      act: () => {
        workbench.layout.panel.value = id;
      },
    }));

function others({ go, settings }: Workbench): IntentAction[] {
  const place = go.place.value;
  const find: IntentAction = {
    label: texts.find(),
    icon: "search",
    detail: shellCopy.paletteGroupNavigation(),
    chord: "CmdOrCtrl+F",
    intent: { kind: "find" },
  };
  const signOut: IntentAction = {
    label: shellCopy.menuSignOut(),
    icon: "out",
    detail: texts.account(),
    intent: { kind: "signOut" },
  };
  // The tab is checked first because `session` is read only from a place in the agent tab. A
  // session without turns has nothing to find.
  const hasConversation = place.tab === "agent" && place.session.turns.value.length > 0;
  return [...(hasConversation ? [find] : []), ...(settings.current.value.hasSession ? [signOut] : [])];
}

const THEMES = ["system", "light", "dark"] as const;

/** One action for the next theme and one for each theme by its name, so that typing "dark" finds only that. */
function themeActions(workbench: Workbench): Action[] {
  const { settings } = workbench;
  const names = {
    system: shellCopy.themeSystem,
    light: shellCopy.themeLight,
    dark: shellCopy.themeDark,
  };
  const current = settings.current.value.theme;
  // Wraps around at the end: "light" is at 1, so (1 + 1) % 3 gives "dark", and from "dark" 3 % 3
  // gives 0, "system". A theme not in the list has index -1 and also leads to "system".
  const next = THEMES[(THEMES.indexOf(current) + 1) % THEMES.length] ?? "system";
  // Returns a function, so building the list saves nothing until the action is run.
  const change = (theme: (typeof THEMES)[number]) => () => save(workbench, { theme });
  return [
    {
      label: shellCopy.paletteCycleTheme(),
      icon: "spark",
      detail: shellCopy.paletteCycleThemeDetail(names[current](), names[next]()),
      keywords: shellCopy.paletteKeywordsTheme(),
      act: change(next),
    },
    ...THEMES.filter((theme) => theme !== current).map(
      (theme): Action => ({
        label: texts.themes[theme](),
        icon: "spark",
        detail: texts.settings(),
        act: change(theme),
      }),
    ),
  ];
}

/** Named in the other language, since the person who looks for it may read no other. */
function languageAction(workbench: Workbench): Action {
  // Any language other than "en" counts as Portuguese here, and English is offered.
  const isEnglish = workbench.settings.current.value.language === "en";
  return {
    label: isEnglish ? "Português" : "English",
    icon: "globe",
    detail: texts.settings(),
    keywords: "Português Portuguese English inglês idioma language",
    act: () => save(workbench, { language: isEnglish ? "pt-BR" : "en" }),
  };
}

/**
 * Nobody waits for this promise, so a failed save is caught here and shown as a notice. Without
 * the catch it would be an unhandled rejection.
 */
const save = ({ notice, settings }: Workbench, patch: SettingsPatch) =>
  void settings.save(patch).catch((error) => {
    notice.value = errorMessage(error);
  });
