/*
 * Lists the conversations by age and lets a person open, rename or delete them. Mounting it has
 * the store read its list; the list is cut to the number shown so far and then grouped, so groups
 * hold only what is drawn. A row turns into a name field on F2 or from its context menu, and the
 * new name goes to the store through `renameChat`.
 */
import { useEffect, useState } from "preact/hooks";
import type { ChatConversationMeta } from "../../../shared/chat/chat.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { shellCopy } from "../../language.ts";
import { SidebarTop } from "../../pieces/sidebar-top.tsx";
import { useWorkbench } from "../../store/workbench.ts";
import { minuteClock } from "../../ui/clock.ts";
import { MoreRow } from "../../ui/conversation/more-row.tsx";
import { RenameField, useFocusAfterRename } from "../../ui/conversation/rename-field.tsx";
import { useCurrentInSight } from "../../ui/current-row.ts";
import { useRoving } from "../../ui/keyboard/roving.ts";
import { Mark } from "../../ui/mark.tsx";
import { menuPlace } from "../../ui/surfaces/menu-place.ts";
import { moreText } from "../../words/amounts.ts";
import { chatTitle } from "../../words/chats.ts";
import { agoText } from "../../words/times.ts";
import { renameChat, useChatMenu } from "./menu.tsx";
import { texts } from "./texts.ts";

const DAY_MS = 86_400_000;
/** Every row is rendered again with each answer, click and half minute: thousands would block the window. */
const SHOWN_AT_ONCE = 100;

export function ChatSidebar() {
  const { chats, go, notice } = useWorkbench();
  const place = go.place.value;
  // Null while another tab is open. Then `open?.id.value` is undefined, which matches no row and
  // isn't null either, so the entry for a new chat is marked only for an open chat without an id.
  const open = place.tab === "chat" ? chats.open(place.page) : null;
  const list = useRoving<HTMLDivElement>();
  useCurrentInSight(list, open?.id.value);
  const [most, setMost] = useState(SHOWN_AT_ONCE);
  // Set after a successful read only: before that, or after a failure, an empty list doesn't mean
  // that there are no conversations, and the hint stays away.
  const [isRead, setRead] = useState(false);
  // With 250 conversations the last row offers 150 more, then 50, and is gone once this is zero or
  // less.
  const hidden = chats.list.value.length - most;
  useEffect(() => {
    chats.readList().then(
      () => setRead(true),
      (error) => {
        notice.value = errorMessage(error);
      },
    );
  }, [chats, notice]);
  return (
    <>
      <SidebarTop
        label={shellCopy.menuNewChat()}
        isNew={open?.id.value === null}
        begin={() => go.toTab("chat", chats.unsent.peek().key)}
      />
      <div class="list" ref={list}>
        {groupsOf(chats.list.value.slice(0, most), minuteClock.value).map(([name, conversations]) => (
          <section key={name}>
            <h2>{name}</h2>
            <ul aria-label={name}>
              {conversations.map((meta) => (
                <Row key={meta.id} meta={meta} isOpen={open?.id.value === meta.id} />
              ))}
            </ul>
          </section>
        ))}
        {hidden > 0 && (
          <ul>
            <MoreRow text={moreText(hidden)} onClick={() => setMost(most + SHOWN_AT_ONCE)} />
          </ul>
        )}
        {isRead && chats.list.value.length === 0 && <p class="hint">{texts.none()}</p>}
      </div>
    </>
  );
}

function groupsOf(
  conversations: readonly ChatConversationMeta[],
  now: number,
): [string, ChatConversationMeta[]][] {
  // The last midnight in local time, so "today" isn't the last 24 hours.
  const today = new Date(now).setHours(0, 0, 0, 0);
  const groups: [string, ChatConversationMeta[]][] = [
    [texts.today(), []],
    [texts.thisWeek(), []],
    [texts.earlier(), []],
  ];
  for (const meta of conversations) {
    // The week is today and the six days before it, each counted as 24 hours. On a Sunday, an
    // update from Monday at midnight still belongs to it, and one from the Sunday before goes to
    // the earlier group.
    const age = meta.updatedAt >= today ? 0 : meta.updatedAt >= today - 6 * DAY_MS ? 1 : 2;
    // Within a group the conversations keep the order of the list.
    groups[age]?.[1].push(meta);
  }
  // Groups without members are dropped, so that no heading stands alone. The names also serve as
  // keys and have to differ from each other.
  return groups.filter(([, members]) => members.length > 0);
}

function Row({ meta, isOpen }: { meta: ChatConversationMeta; isOpen: boolean }) {
  const workbench = useWorkbench();
  const { chats, go } = workbench;
  const [isRenaming, setRenaming] = useState(false);
  // Goes to the row's button, which isn't rendered while the name field is shown and so can't hold
  // the focus meanwhile.
  const title = useFocusAfterRename(isRenaming);
  const menu = useChatMenu(meta, () => setRenaming(true));
  // Decides the class and the mark, and also the age: a row that is being answered shows none.
  const mark = chats.isAnswering(meta.id) ? "runs" : "idle";
  if (isRenaming) {
    return (
      <li class="row">
        <Mark state={mark} />
        <RenameField
          name={texts.name()}
          title={chatTitle(meta.title)}
          done={(name) => {
            // The field closes without waiting for the store. A null name closes it too and
            // changes nothing.
            setRenaming(false);
            void renameChat(workbench, meta.id, name);
          }}
        />
      </li>
    );
  }
  return (
    <li>
      <button
        type="button"
        ref={title}
        class={`row ${mark}`}
        data-stop
        tabIndex={-1}
        aria-current={isOpen ? "page" : undefined}
        title={chatTitle(meta.title)}
        onClick={() => go.toTab("chat", meta.id)}
        onKeyDown={(event) => {
          if (event.key !== "F2") return;
          event.preventDefault();
          setRenaming(true);
        }}
        onContextMenu={(event) => {
          // Keeps the browser's own menu from opening beside the one of the host.
          event.preventDefault();
          void menu.show(menuPlace(event));
        }}
      >
        <Mark state={mark} />
        <span class="cut">{chatTitle(meta.title)}</span>
        {mark === "idle" && <span class="number">{agoText(meta.updatedAt, minuteClock.value)}</span>}
      </button>
      {menu.dialogs}
    </li>
  );
}
