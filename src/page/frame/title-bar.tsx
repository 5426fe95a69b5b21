import { shellCopy, text } from "../language.ts";
import { useWorkbench } from "../store/workbench.ts";
import { menuPlace } from "../ui/surfaces/menu-place.ts";

const MENUS = [
  ["file", shellCopy.menuFile],
  ["edit", shellCopy.menuEdit],
  ["view", shellCopy.menuView],
  ["navigate", shellCopy.menuNavigate],
  ["help", shellCopy.menuHelp],
] as const;

/** The title bar on systems that give the window none: the application's menus, and room to drag the window. */
export function TitleBar() {
  const { host } = useWorkbench();
  return (
    <header class="title-bar">
      {MENUS.map(([menu, label]) => (
        <button
          type="button"
          class="button"
          key={menu}
          aria-haspopup="menu"
          // Keeps the focus, since the "Edit" menu acts on the focused field.
          onMouseDown={(event) => event.preventDefault()}
          onClick={(event) => {
            const buttons = [...(event.currentTarget.parentElement?.children ?? [])];
            const bar = MENUS.map(([menu], index) => {
              const { left = 0, right = 0 } = buttons[index]?.getBoundingClientRect() ?? {};
              return { menu, left, right };
            });
            void host.request("app/chrome/menu", { menu, ...menuPlace(event), bar });
          }}
        >
          {label()}
        </button>
      ))}
      <button
        type="button"
        class="button leave-full-screen"
        onClick={() => void host.request("app/chrome/leaveFullScreen")}
      >
        {text("Sair da tela cheia", "Leave full screen")}
      </button>
    </header>
  );
}
