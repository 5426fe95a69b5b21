/*
 * Shows a person's request at the head of its turn and lets the person edit, branch, undo or mark
 * it. The strip is either a heading with its actions or an editor, depending on a signal of its
 * own. The edited text itself lives outside the components, in `editedRequests`, so an unfinished
 * edit outlasts the strip and opens it as an editor the next time. Sending closes the editor at
 * once; if the host answers with a preview instead of accepting the edit, the text is put back and
 * the editor opens again with that preview.
 */
import { useSignal } from "@preact/signals";
import { useRef, useState } from "preact/hooks";
import { CLOUD_FOLDER } from "../../../../shared/places/place.ts";
import type { TurnRestorePreview } from "../../../../shared/protocol/agent-events.ts";
import { isSameChapter } from "../../../../shared/sessions/chapters.ts";
import { cutText } from "../../../../shared/text/cut-text.ts";
import { EditForm } from "../../../pieces/edit-form.tsx";
import { attachmentName, requestName } from "../../../store/conversation/attachments.ts";
import { giveBack, type Session } from "../../../store/session/session.ts";
import type { TurnRequest } from "../../../store/session/turn.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { splitReferences, writingOf } from "../../../store/writing/references.ts";
import { hasContent, type Writing } from "../../../store/writing/writing.ts";
import { DRAWN_AT_FIRST } from "../../../text/markdown.tsx";
import { minuteClock } from "../../../ui/clock.ts";
import { Icon } from "../../../ui/icons.tsx";
import { InnerButton } from "../../../ui/inner-button.tsx";
import { focusConsole } from "../../../ui/keyboard/regions.ts";
import { momentText } from "../../../words/times.ts";
import { AttachedFiles } from "../attachments/attached-files.tsx";
import { AttachedPicture, isImage } from "../attachments/picture.tsx";
import { texts as codeTexts } from "../texts.ts";
import { editedRequests } from "./edited-requests.ts";
import { texts } from "./texts.ts";
import { FilesChanged, PerhapsYours, Unavailable, UndoDialog } from "./undo-dialog.tsx";

/** Longer requests are cut at first, since they would cover too much of the text below. */
const LONG_CHARACTERS = 600;
/**
 * A request of exactly seven lines still counts as short; the eighth makes it long, however few
 * characters it has.
 */
const LONG_LINES = 7;

interface RequestProps {
  id: string;
  session: Session;
  request: TurnRequest;
}

/** The person's request, as a heading that stays visible while its turn is read. */
export function RequestStrip({ id, session, request }: RequestProps) {
  const { layout } = useWorkbench();
  // Read only when the strip is first drawn: a stored edit opens the editor at once, but one that
  // is stored later does not.
  const isEditing = useSignal(request.turnIndex in editedRequests(session, layout).peek());
  const isWhole = useSignal(false);
  const changed = useSignal<TurnRestorePreview | undefined>(undefined);
  if (isEditing.value) {
    // Clears the preview too, so that the next edit does not begin with an old warning. The stored
    // text is left alone, since only the editor knows whether it was sent or given up.
    const close = () => {
      isEditing.value = false;
      changed.value = undefined;
    };
    // The preview is set first, because the editor takes it as its initial state and for its
    // checkbox only when it is mounted.
    const lookAgain = (preview: TurnRestorePreview) => {
      changed.value = preview;
      isEditing.value = true;
    };
    const ends = { close, lookAgain };
    return <RequestEditor id={id} session={session} request={request} changed={changed.value} {...ends} />;
  }
  const isMarked = session.marks.value.some((mark) => isSameChapter(mark, request));
  const isLong = request.text.length > LONG_CHARACTERS || request.text.split("\n").length > LONG_LINES;
  // Only the visible part, since rendering a whole log would block the window.
  const shown = isWhole.value ? request.text : cutText(request.text, DRAWN_AT_FIRST);
  // Shown in one place only: as the heading if there is no text, otherwise below it.
  const files = request.attachments && (
    <span class="attachments">
      <Icon name="clip" />
      {request.attachments.map(attachmentName).join(", ")}
    </span>
  );
  return (
    <header class={`request${isLong ? " long" : ""}${isWhole.value ? " whole" : ""}`} data-stop tabIndex={-1}>
      <div class="grow">
        {/* If a request has only files, their names are the heading. */}
        <h2 id={id} dir="auto">
          {request.text === "" ? files : <RequestText text={shown} />}
        </h2>
        {request.text !== "" && files}
        {isLong && (
          <button
            type="button"
            class="button"
            data-inner
            tabIndex={-1}
            onClick={() => (isWhole.value = !isWhole.value)}
          >
            {isWhole.value ? texts.showLess() : texts.showAll()}
          </button>
        )}
      </div>
      {request.mode === "plan" && <span class="tag">{codeTexts.modes.plan()}</span>}
      {isMarked && <Icon name="bookmark" class="is-marked" />}
      <div class="side">
        {request.at && <time>{momentText(request.at, minuteClock.value)}</time>}
        <RequestActions session={session} request={request} edit={() => (isEditing.value = true)} />
      </div>
    </header>
  );
}

/** The pictures are below the heading, so that they scroll away with the turn. */
export function RequestPictures({ request }: { request: TurnRequest }) {
  // A request without attachments and one with only other files both end up with an empty list,
  // and no empty frame is drawn.
  const images = request.attachments?.filter(isImage) ?? [];
  if (images.length === 0) return null;
  return (
    <div class="pictures">
      {images.map((image) => (
        <AttachedPicture key={image.path} attachment={image} />
      ))}
    </div>
  );
}

/**
 * Turns the references within the text into buttons that lead to their sessions, and leaves the
 * text between them as it is. The position serves as the key, since two references to one session
 * would have the same id.
 */
function RequestText({ text }: { text: string }) {
  const { go } = useWorkbench();
  return (
    <>
      {splitReferences(text).map((piece, index) =>
        typeof piece === "string" ? (
          piece
        ) : (
          <button
            type="button"
            key={index}
            class="reference"
            data-inner
            tabIndex={-1}
            onClick={() => go.toSession(piece.id)}
          >
            #{piece.title}
          </button>
        ),
      )}
    </>
  );
}

interface ActionsProps {
  session: Session;
  request: TurnRequest;
  edit: () => void;
}

/**
 * While the session runs, only the mark can be changed; editing, branching and undoing are not
 * offered.
 */
function RequestActions({ session, request, edit }: ActionsProps) {
  const { conversation, go } = useWorkbench();
  const [isUndoing, setUndoing] = useState(false);
  const { turnIndex } = request;
  const isMarked = session.marks.value.some((mark) => isSameChapter(mark, { turnIndex }));
  // Requests to an agent in the cloud can't be edited.
  const isFixed = session.status.value === "running" || session.folder.value === CLOUD_FOLDER;
  const branch = async () => {
    // Kept for a comparison after the wait. The place is read with `peek`, since it only matters
    // at these two moments.
    const before = go.place.peek();
    const twin = await conversation.branch(session, turnIndex);
    // Not for who has gone elsewhere meanwhile, and writes there.
    if (twin && go.place.peek() === before) go.toSession(twin);
  };
  return (
    <div class="request-actions">
      {!isFixed && (
        <>
          <InnerButton icon="pencil" name={texts.edit()} isMain press={edit} />
          <InnerButton icon="branch" name={texts.branch()} press={branch} />
          <InnerButton icon="undo" name={texts.undo()} press={() => setUndoing(true)} />
        </>
      )}
      <InnerButton
        icon="bookmark"
        name={texts.mark()}
        isPressed={isMarked}
        press={() => conversation.mark(session, turnIndex, isMarked ? "" : requestName(request))}
      />
      {isUndoing && <UndoDialog session={session} turnIndex={turnIndex} close={() => setUndoing(false)} />}
    </div>
  );
}

interface EditorProps {
  id: string;
  session: Session;
  request: TurnRequest;
  /** The files that the request would take back, after they have changed while it was written anew. */
  changed: TurnRestorePreview | undefined;
  /**
   * Only hides the editor; what happens to the stored text has to be settled by whoever calls it.
   */
  close: () => void;
  lookAgain: (changed: TurnRestorePreview) => void;
}

/**
 * Edits the stored text of one request, or the request's own text as long as nothing is stored.
 * Each change goes straight to the store, so nothing is lost if the editor disappears. Whether
 * files are restored is held by the checkbox itself, which is read through its ref when the answer
 * matters.
 */
function RequestEditor({ id, session, request, changed, close, lookAgain }: EditorProps) {
  const { conversation, layout } = useWorkbench();
  const { turnIndex } = request;
  const edited = editedRequests(session, layout);
  const restores = useRef<HTMLInputElement>(null);
  const [restored, setRestored] = useState(changed);
  /** Shows the same warning as before an undo. */
  const look = async (isWanted: boolean) => {
    // Nothing is asked of the host when the box is cleared; the warning then simply goes.
    const preview = isWanted ? await conversation.previewRestore(session, turnIndex) : undefined;
    // The box is read again after the wait, because the person may have cleared it meanwhile. A
    // preview that comes too late is then dropped instead of shown.
    setRestored(restores.current?.checked ? preview : undefined);
  };
  const before = writingOf(request);
  const writing = edited.value[turnIndex] ?? before;
  const { text, attachments } = writing;
  // Starts from what is stored now, not from what was last drawn. A change that arrives late thus
  // replaces only its own part and keeps newer text.
  const change = (part: Partial<Writing>) => {
    edited.value = { ...edited.peek(), [turnIndex]: { ...(edited.peek()[turnIndex] ?? before), ...part } };
  };
  const attach = (files: readonly File[]) =>
    void conversation.attach(session, files, (attached) => {
      // Attaching takes time, so the list is read when the files are there. Files that were added
      // or removed in the meantime are respected.
      const already = (edited.peek()[turnIndex] ?? before).attachments;
      change({ attachments: [...already, ...attached] });
    });
  // Builds a new object without this request, since the signal only reports a change when it gets
  // another value.
  const forget = () => {
    const { [turnIndex]: _, ...others } = edited.peek();
    edited.value = others;
  };
  const send = (written: string) => {
    const next = { ...writing, text: written };
    // Without any content nothing is sent, and the editor stays open with what is stored.
    if (!hasContent(next)) return;
    close();
    focusConsole();
    const others = Object.entries(edited.peek()).filter(([other]) => Number(other) !== turnIndex);
    // The stored texts of this and all later requests are taken out. With edits of requests 2, 5
    // and 7, sending 5 leaves only 2 here, while 7 stays in `others` to be given back below.
    edited.value = Object.fromEntries(others.filter(([other]) => Number(other) < turnIndex));
    // Without a preview, the host has to tell first what is lost.
    const files = restores.current?.checked ? (restored ?? { asOf: "" }) : undefined;
    // A preview as the answer means that the person has to decide again. No answer means that
    // there is nothing left to do here.
    void conversation.edit(session, turnIndex, next, files).then((preview) => {
      if (!preview) return;
      // Has to come before the editor opens again, since it reads its text from here. The other
      // edits are read anew, so that those made during the wait are kept.
      edited.value = { ...edited.peek(), [turnIndex]: next };
      lookAgain(preview);
    });
    // The requests after this one are removed, but edited texts of them are given back to the person. Only now, since one
    // that was to be planned would make this one a plan too.
    for (const [other, unsent] of others) if (Number(other) > turnIndex) giveBack(session, unsent);
  };
  // The note about changed files is shown only while `restored` is the very preview that was
  // handed in; clearing the box or fetching a new preview removes it. Sending has to wait until
  // the session is idle and all files are attached.
  return (
    <EditForm
      id={id}
      heading={requestName(request)}
      name={texts.edit()}
      before={before.text}
      written={text}
      write={(written) => change({ text: written })}
      attach={attach}
      above={
        attachments.length > 0 && (
          <AttachedFiles
            attachments={attachments}
            remove={(attachment) =>
              change({ attachments: attachments.filter((other) => other !== attachment) })
            }
          />
        )
      }
      below={
        <>
          <small class="faint">{texts.editWarning()}</small>
          {changed && restored === changed && <FilesChanged />}
          {restored && <Unavailable preview={restored} />}
          {restored && <PerhapsYours preview={restored} session={session} />}
        </>
      }
      choice={
        <>
          <label class="check">
            <input
              type="checkbox"
              ref={restores}
              defaultChecked={changed !== undefined}
              // If the preview fails, the files are still restored, and that reports what failed.
              onChange={(event) => void look(event.currentTarget.checked).catch(() => {})}
            />
            {texts.editFiles()}
          </label>
          <span class="grow" />
        </>
      }
      canSend={session.status.value !== "running" && session.attaching.value.length === 0}
      send={send}
      close={() => {
        // Closing the form gives the edit up, so the stored text goes as well. Otherwise the strip
        // would open as an editor again the next time it is mounted.
        forget();
        close();
      }}
    />
  );
}
