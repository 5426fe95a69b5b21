import { useEffect } from "preact/hooks";
import type { QuestionRequest } from "../../../../shared/interactions/interaction-requests.ts";
import type { KeptDrafts } from "../../../store/kept/kept-drafts.ts";
import { giveBack, type Session } from "../../../store/session/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { NOTHING_WRITTEN } from "../../../store/writing/writing.ts";

/** The position and answers of a person who has begun to answer a card. */
interface BegunAnswer {
  position: number;
  answers: string[][];
  /** What stands in the fields for one's own answers, also where an option is chosen instead. */
  own: string[];
}

const keyOf = ({ id, draftId }: Session) => `answer ${id.peek() ?? draftId}`;

export function begunAnswer(drafts: KeptDrafts, session: Session, request: QuestionRequest): BegunAnswer {
  const { form } = drafts.draftOf(keyOf(session));
  // The form was written by `keepAnswer`.
  const { position, answers, own } = (form?.request === request.id ? form : {}) as Partial<BegunAnswer>;
  return {
    position: position ?? 0,
    answers: request.questions.map((_, at) => answers?.[at] ?? []),
    own: request.questions.map((_, at) => own?.[at] ?? ""),
  };
}

/** Stores an unsent answer, for when the person returns from another session or restarts the workbench. */
export function keepAnswer(
  drafts: KeptDrafts,
  session: Session,
  { id }: QuestionRequest,
  { position, answers, own }: BegunAnswer,
): void {
  const text = own.filter((written) => written.trim() !== "").join("\n\n");
  if (text === "" && answers.every((given) => given.length === 0)) {
    forgetAnswer(drafts, session, id);
    return;
  }
  const form = { request: id, position, answers: [...answers], own: [...own] };
  drafts.keepDraft(keyOf(session), { ...NOTHING_WRITTEN, text, form });
}

/** Leaves the answer to another question, which may have just ended: its text is about to move. */
function forgetAnswer(drafts: KeptDrafts, session: Session, requestId: string): void {
  if (drafts.draftOf(keyOf(session)).form?.request === requestId) {
    drafts.keepDraft(keyOf(session), NOTHING_WRITTEN);
  }
}

/** The questions whose answers are on their way to the host. */
const sending = new Set<string>();

/** The answer stays stored until it has arrived: the line to a remote host may be broken. */
export async function sendAnswer(
  drafts: KeptDrafts,
  session: Session,
  requestId: string,
  send: () => Promise<unknown>,
): Promise<void> {
  sending.add(requestId);
  try {
    await send();
    forgetAnswer(drafts, session, requestId);
  } finally {
    sending.delete(requestId);
    returnLeftAnswer(drafts, session);
  }
}

/** If the question no longer waits, for instance after a restart, the answer's text moves to the message field. */
function returnLeftAnswer(drafts: KeptDrafts, session: Session): void {
  const { form, text } = drafts.draftOf(keyOf(session));
  if (!form || session.history.peek() !== "read" || sending.has(String(form.request))) return;
  if (session.cards.peek().some(({ request }) => request.id === form.request)) return;
  drafts.keepDraft(keyOf(session), NOTHING_WRITTEN);
  if (text !== "") giveBack(session, { ...NOTHING_WRITTEN, text });
}

export function useLeftAnswer(session: Session): void {
  const { layout } = useWorkbench();
  useEffect(() => returnLeftAnswer(layout, session), [session, session.history.value, session.cards.value]);
}
