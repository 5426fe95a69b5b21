/*
 * Registers the chat tab and its commands, which move between conversations by changing the place.
 */
import { commands, mainArea } from "../../store/area.ts";
import { ChatView } from "./chat.tsx";
import { ChatSidebar } from "./sidebar.tsx";

export const chat = mainArea({ tab: "chat", sidebar: ChatSidebar, main: ChatView });

export const chatCommands = commands({
  newConversation: ({ chats, go }) => go.toTab("chat", chats.unsent.peek().key),
  stepThread: ({ chats, go }, { forward }) => {
    const place = go.place.peek();
    if (place.tab !== "chat") return;
    const list = chats.list.peek();
    const current = list.findIndex(({ id }) => id === chats.open(place.page).id.peek());
    // Past either end this is undefined and nothing happens. If the open chat isn't listed,
    // `current` is -1: forward opens the first, and back does nothing.
    const next = list[current + (forward ? 1 : -1)];
    if (next) go.toTab("chat", next.id);
  },
});
