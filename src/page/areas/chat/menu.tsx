/*
 * Offers renaming and deleting for one conversation. The host answers with the id of the chosen
 * entry: "rename" calls back to the caller, while "delete" only opens a dialog, whose button does
 * the removal. When the store rejects a rename or a removal, the error is shown as the shared
 * notice.
 */
import { useState } from "preact/hooks";
import type { ChatConversationMeta } from "../../../shared/chat/chat.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { useWorkbench, type Workbench } from "../../store/workbench.ts";
import { Dialog } from "../../ui/surfaces/dialog.tsx";
import { chatTitle } from "../../words/chats.ts";
import { texts } from "./texts.ts";

/** The context menu of a conversation, drawn by the system. The caller has to render `dialogs`. */
export function useChatMenu(meta: ChatConversationMeta | undefined, rename: () => void) {
  const { host } = useWorkbench();
  const [isDeleting, setDeleting] = useState(false);
  const show = async ({ x, y }: { x: number; y: number }) => {
    const items = [
      { id: "rename", label: texts.rename() },
      { id: "delete", label: texts.delete() },
    ];
    const { id } = await host.request("app/menu/show", { items, x, y });
    if (id === "rename") rename();
    if (id === "delete") setDeleting(true);
  };
  // Without a `meta` no dialog is drawn, even while the flag is set.
  const dialogs = isDeleting && meta && <DeleteDialog meta={meta} close={() => setDeleting(false)} />;
  return { show, dialogs };
}

export async function renameChat({ chats, notice }: Workbench, id: string, title: string | null) {
  // Null leaves the title as it is; an empty string still goes to the store.
  if (title === null) return;
  await chats.rename(id, title).catch((error) => {
    notice.value = errorMessage(error);
  });
}

function DeleteDialog({ meta, close }: { meta: ChatConversationMeta; close: () => void }) {
  const { chats, go, notice } = useWorkbench();
  const remove = async () => {
    close();
    const place = go.place.peek();
    // If the conversation to delete is the open one, the page moves to the unsent chat first, so
    // that it doesn't keep showing a conversation that is being removed.
    if (place.tab === "chat" && chats.open(place.page).id.peek() === meta.id) {
      go.toTab("chat", chats.unsent.peek().key);
    }
    await chats.remove(meta.id).catch((error) => {
      notice.value = errorMessage(error);
    });
  };
  return (
    <Dialog title={texts.deleteTitle()} close={close}>
      <p>{texts.deleteDetail(chatTitle(meta.title))}</p>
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
