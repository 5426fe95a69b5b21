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
}

const keyOf = ({ id, draftId }: Session) => `answer ${id.peek() ?? draftId}`;

export function begunAnswer(drafts: KeptDrafts, session: Session, request: QuestionRequest): BegunAnswer {
  const { form } = drafts.draftOf(keyOf(session));
  // The form was written by `keepAnswer`.
  const { position, answers } = (form?.request === request.id ? form : {}) as Partial<BegunAnswer>;
  return { position: position ?? 0, answers: request.questions.map((_, at) => answers?.[at] ?? []) };
}

/** Stores an unsent answer, for when the person returns from another session or restarts the workbench. */
export function keepAnswer(
  drafts: KeptDrafts,
  session: Session,
  { id, questions }: QuestionRequest,
  { position, answers }: BegunAnswer,
): void {
  const isBegun = answers.some((given) => given.length > 0);
  const isOwn = (answer: string, at: number) => !questions[at]?.options.some(({ label }) => label === answer);
  const text = answers.flatMap((given, at) => given.filter((answer) => isOwn(answer, at))).join("\n\n");
  const form = { request: id, position, answers: [...answers] };
  drafts.keepDraft(keyOf(session), isBegun ? { ...NOTHING_WRITTEN, text, form } : NOTHING_WRITTEN);
}

export const forgetAnswer = (drafts: KeptDrafts, session: Session) =>
  drafts.keepDraft(keyOf(session), NOTHING_WRITTEN);

/** If the question no longer waits, for instance after a restart, the answer's text moves to the message field. */
export function useLeftAnswer(session: Session): void {
  const { layout } = useWorkbench();
  const isRead = session.history.value === "read";
  const cards = session.cards.value;
  useEffect(() => {
    const { form, text } = layout.draftOf(keyOf(session));
    if (!isRead || !form || cards.some(({ request }) => request.id === form.request)) return;
    forgetAnswer(layout, session);
    if (text !== "") giveBack(session, { ...NOTHING_WRITTEN, text });
  }, [session, isRead, cards]);
}
