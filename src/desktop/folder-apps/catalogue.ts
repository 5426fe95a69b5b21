/**
 * Plain data about the applications that can open a folder, and the names by which each is looked
 * for. An entry without `programs`, such as `terminal`, can be found only as a macOS bundle, while
 * one with `programs` can also be found on the search path. The file manager has nothing but its
 * id, by which the search recognises it.
 */
export const FILE_MANAGER = "files";

/**
 * Names in both lists are tried from first to last, so the preferred one belongs in front: `code`
 * is taken before `codium` when both are installed.
 */
export interface FolderAppEntry {
  id: string;
  /** Absent for the system's file manager. */
  name?: string;
  /** The application's names on macOS. */
  bundles?: string[];
  /** The names of its programs on the search path. */
  programs?: string[];
}

/** In the order in which they are listed. */
export const FOLDER_APPS: readonly FolderAppEntry[] = [
  {
    id: "vscode",
    name: "VS Code",
    bundles: [
      "com.microsoft.VSCode",
      "com.microsoft.VSCodeInsiders",
      "com.vscodium",
      "com.vscodium.VSCodiumInsiders",
    ],
    programs: ["code", "codium"],
  },
  { id: "cursor", name: "Cursor", bundles: ["com.todesktop.230313mzl4w4u92"], programs: ["cursor"] },
  { id: "zed", name: "Zed", bundles: ["dev.zed.Zed", "dev.zed.Zed-Preview"], programs: ["zed"] },
  { id: "windsurf", name: "Windsurf", bundles: ["com.exafunction.windsurf"], programs: ["windsurf"] },
  { id: FILE_MANAGER },
  { id: "terminal", name: "Terminal", bundles: ["com.apple.Terminal"] },
  { id: "iterm2", name: "iTerm2", bundles: ["com.googlecode.iterm2"] },
  { id: "ghostty", name: "Ghostty", bundles: ["com.mitchellh.ghostty"], programs: ["ghostty"] },
  { id: "warp", name: "Warp", bundles: ["dev.warp.Warp-Stable"] },
  { id: "xcode", name: "Xcode", bundles: ["com.apple.dt.Xcode"] },
  {
    id: "android-studio",
    name: "Android Studio",
    bundles: ["com.google.android.studio"],
    programs: ["studio"],
  },
  {
    id: "intellij-idea",
    name: "IntelliJ IDEA",
    bundles: ["com.jetbrains.intellij", "com.jetbrains.intellij.ce"],
    programs: ["idea"],
  },
  {
    id: "pycharm",
    name: "PyCharm",
    bundles: ["com.jetbrains.pycharm", "com.jetbrains.pycharm.ce"],
    programs: ["pycharm"],
  },
];
