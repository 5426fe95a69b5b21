/*
 * Renders the dialog that previews what undoing a turn does to the files, and then carries the
 * undo out. The preview is read when the dialog mounts; it decides which lists appear and whether
 * the undo button exists. Pressing the button sends that preview back, and the answer closes the
 * dialog, replaces the preview for a second confirmation, or becomes a problem text that hides the
 * lists. The smaller components draw parts of a preview, and each file list remembers how far it
 * has been expanded.
 */
import { useEffect, useRef, useState } from "preact/hooks";
import type { TurnRestorePreview } from "../../../../shared/protocol/agent-events.ts";
import { isRemoteCwd } from "../../../../shared/sessions/remote-target.ts";
import { errorMessage } from "../../../../shared/text/error-message.ts";
import { restoreTexts } from "../../../store/conversation/earlier-requests.ts";
import type { Session } from "../../../store/session/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { Dialog } from "../../../ui/surfaces/dialog.tsx";
import { moreText } from "../../../words/amounts.ts";
import { texts as codeTexts } from "../texts.ts";
import { texts } from "./texts.ts";

/** Listed at a time. A script can change any number of files, and the window stands still until all are drawn. */
const MOST_LISTED = 1000;

interface UndoProps {
  session: Session;
  turnIndex: number;
  close: () => void;
}

/** Shows which files an undo would change, and asks before it does. */
export function UndoDialog({ session, turnIndex, close }: UndoProps) {
  const { conversation, notice } = useWorkbench();
  // A ref and not state, since an undo still waiting for its answer would see only the state of
  // the render in which it was clicked.
  const isOpen = useRef(true);
  const [preview, setPreview] = useState<TurnRestorePreview>();
  // Empty means no problem. Any other text hides the lists and the undo button, and nothing here
  // clears it, so another try needs the dialog opened anew.
  const [problem, setProblem] = useState("");
  const [hasChanged, setChanged] = useState(false);
  const [isUndoing, setUndoing] = useState(false);
  useEffect(() => {
    conversation
      .previewRestore(session, turnIndex)
      .then(setPreview, (error) => setProblem(errorMessage(error)));
  }, [conversation, session, turnIndex]);
  // The empty dependency list makes the cleanup run at unmount alone and not after each render.
  useEffect(
    () => () => {
      isOpen.current = false;
    },
    [],
  );

  /** The person may have closed the dialog while the undo went on. */
  const tell = (message: string) => {
    if (isOpen.current) setProblem(message);
    else notice.value = message;
  };
  const undo = async () => {
    setUndoing(true);
    try {
      // The button is drawn only with an available preview, so the empty object merely satisfies
      // the type.
      const result = await conversation.restore(session, turnIndex, preview ?? {});
      const { failed: untouched, reason, changed } = result;
      // Here changed holds a fresh preview, not a finished undo: the person sees the new lists and
      // has to press again, which sends the newer preview.
      if (changed) {
        if (!isOpen.current) return tell(restoreTexts.changed());
        setPreview(changed);
        setChanged(true);
        return setUndoing(false);
      }
      // The files left out were listed before the undo.
      const failed = untouched.filter((path) => !preview?.leftOut?.includes(path));
      // With a and b untouched and a in leftOut, only b is left in failed and gets named; with a
      // alone and no reason, the dialog closes.
      if (failed.length === 0 && !reason) return close();
      tell(reason ? restoreTexts.unavailable[reason]() : [restoreTexts.failed(), ...failed].join("\n"));
    } catch (error) {
      tell(errorMessage(error));
    }
    setUndoing(false);
  };
  const canUndo = preview?.available === true && !problem;
  const { leftOut = [], gone = [] } = preview ?? {};
  return (
    <Dialog title={texts.undoTitle()} close={close}>
      {!preview && !problem && <p class="dim">{codeTexts.reading()}</p>}
      {preview && <Unavailable preview={preview} />}
      {canUndo && (
        <>
          {hasChanged && <FilesChanged />}
          <Files title={texts.undoRestored()} files={preview.restored} />
          <Files title={texts.undoDeleted()} files={preview.deleted} />
          <PerhapsYours preview={preview} session={session} />
        </>
      )}
      {!problem && (
        <>
          <Files title={texts.undoLeftOut()} files={leftOut.filter((path) => !gone.includes(path))} />
          <Files title={texts.undoGone()} files={gone} />
        </>
      )}
      {problem && (
        <p class="problem" role="alert">
          {problem}
        </p>
      )}
      <div class="actions">
        <button type="button" class="button quiet" onClick={close}>
          {canUndo ? codeTexts.cancel() : codeTexts.close()}
        </button>
        {canUndo && (
          <button type="button" class="button main" disabled={isUndoing} onClick={undo}>
            {texts.undoNow()}
          </button>
        )}
      </div>
    </Dialog>
  );
}

/** Why an undo would leave the files as they are. */
export const Unavailable = ({ preview: { available, leftOut, reason } }: { preview: TurnRestorePreview }) =>
  available || leftOut ? null : <p>{restoreTexts.unavailable[reason ?? "nothing-to-do"]()}</p>;

export const FilesChanged = () => (
  <p class="problem" role="alert">
    {restoreTexts.changed()}
  </p>
);

/** The files in which an undo may remove the person's own work, and where that can be found afterwards. */
export function PerhapsYours({ preview, session }: { preview: TurnRestorePreview; session: Session }) {
  const { replacedGo } = preview;
  const isRemote = isRemoteCwd(session.folder.value);
  return (
    <>
      <Files title={texts.undoChangedSince()} files={preview.changedSince ?? []} isWarning />
      <Files title={texts.undoBesideCommand()} files={preview.besideCommand ?? []} />
      {replacedGo && <p class="faint">{texts.undoReplacedGo[replacedGo](isRemote)}</p>}
    </>
  );
}

interface FilesProps {
  title: string;
  files: readonly string[];
  isWarning?: boolean;
}

function Files({ title, files, isWarning = false }: FilesProps) {
  // Each list expands by itself: of 2,500 files it shows 1,000, then 2,000, then all. The hook has
  // to come before the early return, because hooks must run in the same order at every render.
  const [listed, setListed] = useState(MOST_LISTED);
  if (files.length === 0) return null;
  return (
    <div class="undo-files">
      <p class={isWarning ? "removed" : "dim"}>{title}</p>
      <ul class="code">
        {files.slice(0, listed).map((file) => (
          <li key={file}>{file}</li>
        ))}
        {files.length > listed && (
          <li>
            <button type="button" class="button quiet" onClick={() => setListed(listed + MOST_LISTED)}>
              {moreText(files.length - listed)}
            </button>
          </li>
        )}
      </ul>
    </div>
  );
}
