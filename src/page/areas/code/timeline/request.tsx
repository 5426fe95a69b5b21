import { useSignal } from "@preact/signals";
import { useMemo, useRef, useState } from "preact/hooks";
import { CLOUD_FOLDER } from "../../../../shared/places/place.ts";
import { isSameChapter } from "../../../../shared/sessions/chapters.ts";
import { cutText } from "../../../../shared/text/cut-text.ts";
import { attachmentName, requestName } from "../../../store/conversation/attachments.ts";
import type { Session } from "../../../store/session/session.ts";
import type { TurnRequest } from "../../../store/session/turn.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { splitReferences, writingOf } from "../../../store/writing/references.ts";
import { hasContent } from "../../../store/writing/writing.ts";
import { DRAWN_AT_FIRST } from "../../../text/markdown.tsx";
import { minuteClock } from "../../../ui/clock.ts";
import { Icon } from "../../../ui/icons.tsx";
import { InnerButton } from "../../../ui/inner-button.tsx";
import { focusConsole } from "../../../ui/keyboard/regions.ts";
import { momentText } from "../../../ui/words/times.ts";
import { EditForm } from "../../../ui/writing/edit-form.tsx";
import { AttachedFiles } from "../attachments/attached-files.tsx";
import { AttachedPicture, isImage } from "../attachments/picture.tsx";
import { texts as codeTexts } from "../texts.ts";
import { texts } from "./texts.ts";
import { Files, UndoDialog } from "./undo-dialog.tsx";

/** A request this long covers too much of what one reads below it, so it starts cut. */
const LONG_CHARACTERS = 600;
const LONG_LINES = 7;

interface RequestProps {
  id: string;
  session: Session;
  request: TurnRequest;
}

/** What the person asked for: heads its turn and stays in sight while one reads it. */
export function RequestStrip({ id, session, request }: RequestProps) {
  const isEditing = useSignal(false);
  const isWhole = useSignal(false);
  if (isEditing.value) {
    const close = () => {
      isEditing.value = false;
    };
    return <RequestEditor id={id} session={session} request={request} close={close} />;
  }
  const isMarked = session.marks.value.some((mark) => isSameChapter(mark, request));
  const isLong = request.text.length > LONG_CHARACTERS || request.text.split("\n").length > LONG_LINES;
  // Most of a whole log is hidden anyway, and would hold the window each time it is drawn.
  const shown = isWhole.value ? request.text : cutText(request.text, DRAWN_AT_FIRST);
  const files = request.attachments && (
    <span class="attachments">
      <Icon name="clip" />
      {request.attachments.map(attachmentName).join(", ")}
    </span>
  );
  return (
    <header class={`request${isLong ? " long" : ""}${isWhole.value ? " whole" : ""}`} data-stop tabIndex={-1}>
      <div class="grow">
        {/* A request can consist of files alone: then they are its name. */}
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

/** The pictures of a request stand below it, so that they scroll away with the rest. */
export function RequestPictures({ request }: { request: TurnRequest }) {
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

function RequestActions({ session, request, edit }: ActionsProps) {
  const { conversation, go } = useWorkbench();
  const [isUndoing, setUndoing] = useState(false);
  const { turnIndex } = request;
  const isMarked = session.marks.value.some((mark) => isSameChapter(mark, { turnIndex }));
  // The agent in the cloud goes only forward.
  const isFixed = session.status.value === "running" || session.folder.value === CLOUD_FOLDER;
  const branch = async () => {
    const twin = await conversation.branch(session, turnIndex);
    if (twin) go.toSession(twin);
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
  close: () => void;
}

function RequestEditor({ id, session, request, close }: EditorProps) {
  const { conversation } = useWorkbench();
  const restores = useRef<HTMLInputElement>(null);
  const [changedSince, setChangedSince] = useState<readonly string[]>([]);
  /** The same warning as before an undo. */
  const look = async (isWanted: boolean) => {
    const preview = isWanted ? await conversation.previewRestore(session, request.turnIndex) : undefined;
    setChangedSince(restores.current?.checked ? (preview?.changedSince ?? []) : []);
  };
  const written = useMemo(() => writingOf(request), [request]);
  const [attachments, setAttachments] = useState(written.attachments);
  const send = (text: string) => {
    const writing = { ...written, text, attachments };
    if (!hasContent(writing)) return;
    close();
    focusConsole();
    void conversation.edit(session, request.turnIndex, writing, restores.current?.checked === true);
  };
  return (
    <EditForm
      id={id}
      heading={requestName(request)}
      name={texts.edit()}
      written={written.text}
      above={
        attachments.length > 0 && (
          <AttachedFiles
            attachments={attachments}
            remove={(attachment) => setAttachments(attachments.filter((other) => other !== attachment))}
          />
        )
      }
      below={
        <>
          <small class="faint">{texts.editWarning()}</small>
          <Files title={texts.undoChangedSince()} files={changedSince} isWarning />
        </>
      }
      choice={
        <>
          <label class="check">
            <input
              type="checkbox"
              ref={restores}
              // Without an answer the files are restored all the same, and what failed is told then.
              onChange={(event) => void look(event.currentTarget.checked).catch(() => {})}
            />
            {texts.editFiles()}
          </label>
          <span class="grow" />
        </>
      }
      send={send}
      close={close}
    />
  );
}
