/*
 * Shows a bar with the number of written comments, from which the person can list, delete or send
 * them. The comments live in the shared object from commentsOf, so edits made in the list and
 * beside the code meet in the same signals. Sending turns them into one request, removes them here
 * and passes the text to the conversation, in that order.
 */
import { useState } from "preact/hooks";
import type { Session } from "../../../store/session/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { Failure, useAction } from "../../../ui/action.tsx";
import { Icon } from "../../../ui/icons.tsx";
import { useRoving } from "../../../ui/keyboard/roving.ts";
import { Question } from "../../../ui/surfaces/dialog.tsx";
import { type Place, pathFromFolder } from "../session-edits.ts";
import { texts } from "../texts.ts";
import { Comment } from "./comment.tsx";
import { commentRequest } from "./comment-request.ts";
import { commentsOf, type LineComments, numbersOf } from "./line-comments.ts";

/**
 * The number of comments that wait to be sent. Expanded, it lists all of them, also those on files no longer shown.
 */
export function CommentStrip({ session, place }: { session: Session; place: Place }) {
  const { conversation, host, layout } = useWorkbench();
  const comments = commentsOf(session, layout);
  const { isBusy, problem, run } = useAction();
  const [isOpen, setOpen] = useState(false);
  const [isAsking, setAsking] = useState(false);
  const written = comments.written.value;
  // Derived, so the list folds up by itself once the last comment is gone, even though `isOpen` is
  // still true.
  const isListed = isOpen && comments.all.value.length > 0;
  // An open list keeps the strip in place when no comment counts as written, so it doesn't vanish
  // while the person is still editing there.
  if (written.length === 0 && !isListed) return null;
  const send = async () => {
    // Must finish before the removal: if building the request fails, the comments are still there.
    // `written` is the list from this render, so a comment added during the wait is neither sent
    // nor removed.
    const request = await commentRequest(host, session, place, written);
    // From here on the conversation keeps the text: if it can't be sent, it stays in the message field.
    comments.remove(written);
    await conversation.sendText(session, request, {
      kind: "review-comments",
      commentCount: written.length,
    });
  };
  return (
    <section class="comment-strip" aria-label={texts.comments(written.length)}>
      {isListed && <AllComments comments={comments} place={place} />}
      <Failure message={problem} />
      <div class="strip">
        <button type="button" class="button" aria-expanded={isListed} onClick={() => setOpen(!isListed)}>
          <Icon name={isListed ? "down" : "right"} />
          {texts.comments(written.length)}
        </button>
        <span class="grow" />
        <button type="button" class="button" disabled={isBusy} onClick={() => setAsking(true)}>
          {texts.removeComments()}
        </button>
        <button
          type="button"
          class="button quiet"
          disabled={isBusy || written.length === 0}
          onClick={() => void run(send)}
        >
          {texts.sendComments()}
        </button>
      </div>
      {isAsking && (
        <Question
          title={texts.removeCommentsAsk()}
          yes={texts.removeComments()}
          act={() => comments.remove(comments.all.peek())}
          close={() => setAsking(false)}
        >
          <p>{texts.removeCommentsDetail()}</p>
        </Question>
      )}
    </section>
  );
}

/**
 * Passing `place` switches each Comment to its listed form: it starts closed, shows the commented
 * text itself, and doesn't delete itself when the list is folded up.
 */
function AllComments({ comments, place }: { comments: LineComments; place: Place }) {
  const list = useRoving<HTMLUListElement>();
  return (
    <ul class="all-comments" ref={list}>
      {comments.all.value.map((comment) => (
        <Comment
          key={comment.id}
          comment={comment}
          comments={comments}
          place={`${pathFromFolder(place, comment.path)}:${numbersOf(comment.about)}`}
        />
      ))}
    </ul>
  );
}
