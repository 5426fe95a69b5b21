import { useState } from "preact/hooks";
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { MenuEntry } from "../../../shared/protocol/requests.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { useWorkbench, type Workbench } from "../../store/workbench.ts";
import { Dialog } from "../../ui/dialog.tsx";
import { texts } from "./texts.ts";

/** Extra entries that only one place offers, with what picking one of them does. */
export interface OwnEntries {
  entries: MenuEntry[];
  pick: (id: string) => void;
}

/** The menu of a session, drawn by the system; `dialogs` has to stand in the drawing of whoever shows it. */
export function useSessionMenu(meta: SessionMeta | undefined, rename: () => void, own?: OwnEntries) {
  const workbench = useWorkbench();
  const [isDeleting, setDeleting] = useState(false);

  const show = async ({ x, y }: { x: number; y: number }) => {
    if (!meta) return;
    const sessionId = meta.id;
    const items: MenuEntry[] = [
      ...(own ? [...own.entries, { kind: "separator" as const }] : []),
      { id: "rename", label: texts.rename() },
      { id: "pin", label: meta.pinned ? texts.unpin() : texts.pin() },
      { id: "archive", label: meta.archived ? texts.unarchive() : texts.archive() },
      { kind: "separator" },
      { id: "delete", label: texts.delete() },
    ];
    const { id } = await workbench.host.request("app/menu/show", { items, x, y });
    switch (id) {
      case null:
        return;
      case "rename":
        return rename();
      case "pin":
        return attempt(workbench, () =>
          workbench.host.request("sessions/setPinned", { sessionId, pinned: !meta.pinned }),
        );
      case "archive":
        return attempt(workbench, () =>
          workbench.host.request("sessions/setArchived", { sessionId, archived: !meta.archived }),
        );
      case "delete":
        return setDeleting(true);
      default:
        own?.pick(id);
    }
  };

  const dialogs = isDeleting && meta && <DeleteDialog meta={meta} close={() => setDeleting(false)} />;
  return { show, dialogs };
}

export async function renameSession(
  workbench: Workbench,
  sessionId: string,
  name: string | null,
): Promise<void> {
  if (name !== null) {
    await attempt(workbench, () => workbench.host.request("app/sessions/rename", { sessionId, name }));
  }
}

async function attempt({ notice, sessions }: Workbench, act: () => Promise<unknown>): Promise<void> {
  try {
    await act();
    await sessions.readList();
  } catch (error) {
    notice.value = errorMessage(error);
  }
}

function DeleteDialog({ meta, close }: { meta: SessionMeta; close: () => void }) {
  const workbench = useWorkbench();
  const remove = async () => {
    close();
    const { go, host, sessions } = workbench;
    const place = go.place.peek();
    await attempt(workbench, async () => {
      await host.request("sessions/delete", { sessionId: meta.id });
      if (place.tab === "agent" && place.session === sessions.byKey(meta.id)) go.toNewSession();
    });
  };
  return (
    <Dialog title={texts.deleteTitle()} close={close}>
      <p>{texts.deleteDetail(meta.title)}</p>
      <div class="actions">
        <button type="button" class="button quiet" onClick={close}>
          {texts.cancel()}
        </button>
        <button type="button" class="button main" onClick={remove}>
          {texts.deleteNow()}
        </button>
      </div>
    </Dialog>
  );
}
