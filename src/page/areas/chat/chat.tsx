/*
 * Draws the chat tab: a header with the title and menu, the messages, and a dock with the last
 * problem above the console. The place decides which chat is open, and the parts below share that
 * one `Chat` object, whose signals they read directly. Renaming is the only state held here;
 * everything else lives in the workbench's stores.
 */
import { useState } from "preact/hooks";
import { SignInButton } from "../../pieces/sign-in-button.tsx";
import { isSignedIn } from "../../store/account/settings.ts";
import type { Chat } from "../../store/chats/chat.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { RenameField, useFocusAfterRename } from "../../ui/conversation/rename-field.tsx";
import { Icon } from "../../ui/icons.tsx";
import { menuPlace } from "../../ui/surfaces/menu-place.ts";
import { chatTitle } from "../../words/chats.ts";
import { ChatConsole } from "./console.tsx";
import { renameChat, useChatMenu } from "./menu.tsx";
import { Messages } from "./messages.tsx";
import { texts } from "./texts.ts";
import "../../ui/conversation/conversation.css";
import "./chat.css";

/** A conversation with a model alone. */
export function ChatView() {
  const { chats, go } = useWorkbench();
  const place = go.place.value;
  if (place.tab !== "chat") return null;
  // The keys below come from the chat, so going to another conversation builds the messages and
  // the console anew instead of carrying over their local state.
  const chat = chats.open(place.page);
  return (
    <>
      <Header chat={chat} />
      <Messages key={`messages ${chat.key}`} chat={chat} />
      <div class="dock">
        <Problem chat={chat} />
        <ChatConsole key={chat.key} chat={chat} />
      </div>
    </>
  );
}

function Header({ chat }: { chat: Chat }) {
  const workbench = useWorkbench();
  const [isRenaming, setRenaming] = useState(false);
  const titleButton = useFocusAfterRename(isRenaming);
  // A conversation that isn't in the list has no `meta`. It then gets a bare title, without
  // renaming or a menu. The check comes after all the hooks, which must run in the same order on
  // each render.
  const meta = workbench.chats.list.value.find(({ id }) => id === chat.id.value);
  const menu = useChatMenu(meta, () => setRenaming(true));
  if (!meta) {
    return (
      <header class="bar">
        <h1>{chatTitle()}</h1>
      </header>
    );
  }
  return (
    <header class="bar">
      {isRenaming ? (
        <RenameField
          name={texts.name()}
          title={chatTitle(meta.title)}
          done={(title) => {
            // The field closes at once, without waiting for the new title to be stored.
            setRenaming(false);
            void renameChat(workbench, meta.id, title);
          }}
        />
      ) : (
        <h1 class="cut">
          <button
            type="button"
            data-title
            ref={titleButton}
            title={texts.rename()}
            onClick={() => setRenaming(true)}
          >
            {chatTitle(meta.title)}
          </button>
        </h1>
      )}
      <span class="grow" />
      <button
        type="button"
        class="button only-icon"
        aria-label={texts.more()}
        title={texts.more()}
        aria-haspopup="menu"
        onClick={(event) => void menu.show(menuPlace(event))}
      >
        <Icon name="more" />
      </button>
      {menu.dialogs}
    </header>
  );
}

function Problem({ chat }: { chat: Chat }) {
  const { chats, settings } = useWorkbench();
  if (chat.problem.value === null) return null;
  // If the history couldn't be read, trying again reads it; this takes precedence over asking for
  // the answer again.
  const isUnread = chat.history.value === "unavailable";
  // Asking again replaces the last answer, so it isn't offered for other problems.
  const isUnanswered = chat.answering.value === null && chat.hasFailed.value;
  // The problem is cleared first, so the alert goes away while the new attempt runs and a later
  // failure can show afresh.
  const tryAgain = () => {
    chat.problem.value = null;
    void (isUnread ? chats.read(chat) : chats.retry(chat));
  };
  return (
    <div class="problem" role="alert">
      <p>{chat.problem}</p>
      {!isSignedIn(settings.current.value) && <SignInButton />}
      {(isUnread || isUnanswered) && (
        <button type="button" class="button" onClick={tryAgain}>
          {texts.tryAgain()}
        </button>
      )}
    </div>
  );
}
