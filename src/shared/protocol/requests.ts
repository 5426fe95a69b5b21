import type { DesktopAuthState } from "../account/auth-state.ts";
import type { UsageMethods } from "../account/usage-requests.ts";
import type { ChatMethods } from "../chat/chat-requests.ts";
import type { CloudMethods } from "../cloud/cloud-requests.ts";
import type { ConnectorMethods } from "../connectors/connector-requests.ts";
import type { DocumentMethods } from "../documents/document-requests.ts";
import type { FolderAppMethods } from "../folder-apps/folder-app-requests.ts";
import type { GitMethods } from "../git/git-requests.ts";
import type { GitPrep, RepoInfo } from "../git/repo-info.ts";
import type { QuestionAnswers } from "../interactions/interaction-requests.ts";
import type {
  HarnessProviderApi,
  HarnessProviderModel,
  HarnessProviderSettings,
  PublicHarnessProvider,
} from "../models/harness-provider.ts";
import type { RuleScope } from "../permissions/rule-offer.ts";
import type { PluginMethods } from "../plugins/plugin-requests.ts";
import type { AttachmentReference } from "../prompts/attachment-block.ts";
import type { StoredImage } from "../prompts/stored-image.ts";
import type { RemoteMethods } from "../remote/remote-requests.ts";
import type { ScheduleMethods } from "../schedules/schedule-requests.ts";
import type { Chapter } from "../sessions/chapters.ts";
import type { MemoryMethods } from "../sessions/memory-requests.ts";
import type { SessionSearchResult } from "../sessions/session-search.ts";
import type { DesktopPreferences, PermissionMode, PublicDesktopSettings } from "../settings/settings.ts";
import type { ShellIntent } from "../shortcuts/shell-intent.ts";
import type { SkillMethods } from "../skills/skill-requests.ts";
import type { SpeechMethods } from "../speech/speech-requests.ts";
import type { SubagentMethods } from "../subagents/subagent-requests.ts";
import type { AgentMode } from "../timeline/timeline-item.ts";
import type { TimelinePart } from "../timeline/timeline-part.ts";
import type { TraceMethods } from "../traces/trace-requests.ts";
import type { WhiteboardMethods } from "../whiteboard/whiteboard-requests.ts";
import type {
  AgentIntent,
  BranchResult,
  CompactResult,
  RewindResult,
  RuleAnswer,
  SessionMeta,
  SessionTimeline,
  TurnRestorePreview,
  TurnRestoreResult,
} from "./agent-events.ts";
import type { Method, Nothing } from "./method.ts";
import type { PageMethod } from "./method-tables.ts";
import type { MenuBarSnapshot, PaneActivity } from "./shell-protocol.ts";
import type { UpdateMethods } from "./updates.ts";

interface TurnPlace {
  sessionId: string;
  turnIndex: number;
}

interface CardPlace {
  sessionId: string;
  requestID: string;
}

/** The settings that a page may change with "app/settings/save". */
export type SettingsPatch = Partial<
  DesktopPreferences &
    Pick<PublicDesktopSettings, "baseUrl" | "model" | "theme" | "language" | "permissionMode">
>;

/** A file with its full path, and its path relative to the searched folder. */
interface FoundFile {
  path: string;
  relative: string;
}

export type ConnectionTest = { ok: true; models: string[] } | { ok: false; error: string };

interface SessionCandidate {
  id: string;
  title: string;
  cwd: string;
  updatedAt: number;
}

interface MenuItem {
  kind?: "item";
  id: string;
  label: string;
  enabled?: boolean;
  checked?: boolean;
  /** The program whose icon it shows. */
  appIcon?: string;
}

export type MenuEntry =
  MenuItem | { kind: "separator" } | { kind: "submenu"; label: string; items: MenuEntry[] };

/** The person's input; an empty key keeps the stored one. */
export interface ProviderDraft {
  /** Absent for a new provider. */
  id?: string;
  name: string;
  baseUrl: string;
  api: HarnessProviderApi;
  apiKey: string;
  clearApiKey: boolean;
  models: HarnessProviderModel[];
  /** The stored provider with which the form began; the draft is refused when another window has changed it since. */
  seen?: PublicHarnessProvider;
}

/**
 * The methods that the page can call, with their parameters and answers. A part of `shared` with several methods
 * declares them beside its types, and is listed here.
 */
interface HostMethods
  extends ChatMethods,
    CloudMethods,
    ConnectorMethods,
    DocumentMethods,
    FolderAppMethods,
    GitMethods,
    MemoryMethods,
    PluginMethods,
    RemoteMethods,
    ScheduleMethods,
    SkillMethods,
    SpeechMethods,
    SubagentMethods,
    TraceMethods,
    UpdateMethods,
    UsageMethods,
    WhiteboardMethods {
  "sessions/list": Method<{ includeArchived?: boolean }, { sessions: SessionMeta[]; withheld?: number }>;
  "sessions/setPinned": Method<{ sessionId: string; pinned: boolean }, Nothing>;
  "sessions/setArchived": Method<{ sessionId: string; archived: boolean }, Nothing>;
  "sessions/delete": Method<{ sessionId: string }, Nothing>;
  "sessions/setModel": Method<{ sessionId: string; model: string }, Nothing>;
  "sessions/setModes": Method<
    { sessionId: string; mode: AgentMode; permissionMode: PermissionMode },
    Nothing
  >;
  "sessions/timeline": Method<{ sessionId: string; part?: TimelinePart }, SessionTimeline>;
  "sessions/contextCandidates": Method<
    { scope?: "workspace" | "host"; query?: string; cwd?: string; sessionId?: string },
    { sessions: SessionCandidate[] }
  >;
  /** `deep` also searches the agent's messages. */
  "sessions/search": Method<
    { query: string; deep?: boolean; limit?: number },
    { results: SessionSearchResult[] }
  >;
  "app/sessions/rename": Method<{ sessionId: string; name: string }, Nothing>;
  "app/sessions/chapters": Method<{ sessionId: string }, { chapters: Chapter[] }>;
  "app/sessions/chapter": Method<TurnPlace & { partId?: string; title: string }, { chapters: Chapter[] }>;

  "agent/start": Method<
    {
      draftId: string;
      sessionId?: string;
      cwd: string;
      prompt: string;
      model?: string;
      git?: GitPrep;
      intent?: AgentIntent;
      mode: AgentMode;
      permissionMode: PermissionMode;
      /** Absent when the history could not be read. */
      turnIndex?: number;
      skillToken?: string;
    },
    /** `isAtWork`: the agent has just begun by itself, such as with a subagent's result, so the message has to wait. */
    { sessionId: string; isAtWork?: true }
  >;
  "agent/steer": Method<
    {
      sessionId: string;
      prompt: string;
      mode: AgentMode;
      permissionMode: PermissionMode;
      intent?: AgentIntent;
      turnIndex: number;
      skillToken?: string;
    },
    { accepted: boolean }
  >;
  "agent/cancel": Method<{ sessionId: string }, Nothing>;
  "agent/compact": Method<{ sessionId: string }, CompactResult>;
  "agent/branch": Method<TurnPlace & { keepSource: boolean }, BranchResult>;
  "agent/rewind": Method<TurnPlace & { restoreFiles: boolean; asOf?: string }, RewindResult>;
  /** The files that the session has changed, relative to the top of its repository. */
  "checkpoint/changed": Method<{ sessionId: string }, { files: string[] }>;
  "checkpoint/preview": Method<TurnPlace, TurnRestorePreview>;
  /** `asOf`: that of the preview which the person saw. */
  "checkpoint/restore": Method<TurnPlace & { asOf?: string }, TurnRestoreResult>;
  "question/reply": Method<CardPlace & { answers: QuestionAnswers }, Nothing>;
  "question/reject": Method<CardPlace, Nothing>;
  "permission/reply": Method<
    CardPlace & { reply: "once" | "session"; promote?: { scope: RuleScope } },
    Partial<RuleAnswer>
  >;
  "permission/reject": Method<CardPlace & { promote?: { scope: RuleScope } }, Partial<RuleAnswer>>;

  /** `key` is the session's id, or its draft's. */
  "app/agent/attach": Method<
    { key: string; name: string } & ({ dataBase64: string } | { sourcePath: string }),
    { attachment: Required<AttachmentReference> } | { error: string }
  >;
  "app/agent/attachment": Method<{ path: string }, StoredImage>;
  "app/image/copy": Method<{ dataBase64: string }, { ok: boolean }>;
  /** An attachment of a session, or an image of a chat. */
  "app/image/save": Method<
    { path: string; name?: string } | { conversationId: string; file: string },
    { ok: boolean; canceled: boolean }
  >;

  "models/list": Method<
    { force?: boolean },
    { models: string[]; localModels: string[]; imageModels?: string[] }
  >;
  "harness/providers/list": Method<undefined, HarnessProviderSettings>;
  "harness/providers/save": Method<{ provider: ProviderDraft }, HarnessProviderSettings>;
  "harness/providers/delete": Method<{ providerId: string }, HarnessProviderSettings>;

  "workspace/recents": Method<undefined, { dirs: string[] }>;
  "workspace/pickFolder": Method<undefined, { path?: string }>;
  "workspace/searchFiles": Method<{ query: string; cwd: string; limit: number }, { files: FoundFile[] }>;
  /**
   * `refusal`: why git does not open an existing repository. With `isBrief`, git doesn't compare all files to tell
   * whether there are changes.
   */
  "git/info": Method<{ cwd: string; isBrief?: boolean }, { repo?: RepoInfo; refusal?: string }>;
  "git/branches": Method<{ cwd: string }, { branches: string[] }>;
  "git/suggest": Method<{ cwd: string }, { branch: string }>;
  "git/validateBranch": Method<{ cwd: string; name: string }, { ok: true } | { ok: false; reason: string }>;
  /** `checkouts`: the main folder of each one's repository. */
  "app/git/worktrees": Method<{ dirs: string[] }, { worktrees: string[]; checkouts?: string[] }>;
  /** The branch in each folder: "" for none, null outside a repository. Faster than "git/info". */
  "app/git/branches": Method<{ dirs: string[] }, { branches: (string | null)[] }>;

  "app/settings/get": Method<undefined, { settings: PublicDesktopSettings }>;
  "app/settings/save": Method<{ patch: SettingsPatch }, { settings: PublicDesktopSettings }>;
  "app/connection/test": Method<{ baseUrl: string }, ConnectionTest>;
  "app/auth/state": Method<undefined, { state: DesktopAuthState }>;
  "app/auth/signIn": Method<undefined, Nothing>;
  "app/auth/cancel": Method<undefined, Nothing>;
  "app/auth/reopen": Method<undefined, Nothing>;
  "app/auth/signOut": Method<undefined, Nothing>;
  "app/auth/useApiKey": Method<{ apiKey: string; baseUrl?: string }, { settings: PublicDesktopSettings }>;

  /** Stores a text for the page; null deletes it. */
  "app/window/keep": Method<{ name: string; value: string | null }, Nothing>;
  "app/shell/visible": Method<{ sessionIds: string[] }, Nothing>;
  "app/shell/sessions": Method<{ watch: boolean; limit: number }, { snapshot: MenuBarSnapshot }>;
  "app/shell/intent": Method<{ intent: ShellIntent }, Nothing>;
  /** Brings the main window forward. */
  "app/shell/activate": Method<undefined, Nothing>;
  /** Sets the height of the panel in the menu bar. The page's width tells its zoom. */
  "app/shell/panelHeight": Method<{ height: number; pageWidth: number }, Nothing>;
  "app/shell/activity": Method<{ watch: boolean }, { activities: Record<string, PaneActivity> }>;
  "app/menu/show": Method<{ items: MenuEntry[]; x: number; y: number }, { id: string | null }>;
  "app/chrome/leaveFullScreen": Method<undefined, Nothing>;
  "app/chrome/menu": Method<
    { menu: BarMenu; x: number; y: number; bar?: { menu: BarMenu; left: number; right: number }[] },
    Nothing
  >;
}

/** The menus listed at the top of the window. */
type BarMenu = "file" | "edit" | "view" | "navigate" | "help";

export type HostMethod = keyof HostMethods;
export type ParamsOf<M extends HostMethod> = HostMethods[M]["params"];
export type AnswerOf<M extends HostMethod> = HostMethods[M]["answer"];

/**
 * Carries out a request. `page` identifies the page that sent it, also after a reload; `raw` are the parameters as
 * they were sent.
 */
type RequestHandler<M extends string> = (
  params: Record<string, unknown>,
  page: object,
  raw: unknown,
) => M extends HostMethod ? AnswerOf<M> | Promise<AnswerOf<M>> : unknown;

/** The handlers of a subsystem. Requests without a handler are not available. */
export type Requests = { [Method in PageMethod]?: RequestHandler<Method> };
