/*
 * Shows an agent's questions one by one and answers them all with a single call to the host. The
 * card owns a mutable `begun` object with the answers, own texts and position; `Choices` holds the
 * state of the visible question and reports it back through `keep` after each render. Submitting
 * ends in `go`, which turns to the next question or, on the last one, replies or rejects. When
 * delivery fails, the form is enabled again with its answers still in `begun`.
 */
import { useId, useLayoutEffect, useRef, useState } from "preact/hooks";
import {
  type Question,
  type QuestionRequest,
  questionTitle,
} from "../../../../shared/interactions/interaction-requests.ts";
import { errorMessage } from "../../../../shared/text/error-message.ts";
import { answerPlace } from "../../../store/session/cards.ts";
import type { Session } from "../../../store/session/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { announce } from "../../../ui/announce.tsx";
import { stepAlong } from "../../../ui/keyboard/button-row.ts";
import { Mark } from "../../../ui/mark.tsx";
import { moreText } from "../../../words/amounts.ts";
import { useAnswerProblem } from "./answer-problem.ts";
import { begunAnswer, keepAnswer, sendAnswer } from "./begun-answer.ts";
import { useDeafStart } from "./deaf-start.ts";
import { texts } from "./texts.ts";

interface QuestionProps {
  session: Session;
  request: QuestionRequest;
  others: number;
}

/** Shows one question at a time; all answers are sent together. */
export function QuestionCard({ session, request, others }: QuestionProps) {
  const { host, layout } = useWorkbench();
  const id = useId();
  const heard = useDeafStart();
  // The initializer runs once per mount, so renders and handlers share this one object. Changing
  // it renders nothing, hence the separate `position` state.
  const [begun] = useState(() => begunAnswer(layout, session, request));
  const [position, setPosition] = useState(begun.position);
  const [isAnswered, setAnswered] = useState(false);
  const [problem, setProblem] = useAnswerProblem(session);
  const question = request.questions[position];
  // Covers an empty list and a position beyond its end. It stands after the hooks, which must run
  // in the same order each time.
  if (!question) return null;
  const isLast = position === request.questions.length - 1;

  const turnTo = (next: number) => {
    // Set before the state: the new `Choices` calls `keep` as it mounts, and that stores `begun`
    // with the new position.
    begun.position = next;
    setPosition(next);
    // The card stays the same, so screen readers would not notice the next question.
    const { question = "", header = "" } = request.questions[next] ?? {};
    announce(question || header);
  };
  // An empty `answer` means that the question was skipped. Of two questions, the first only turns
  // the card; the second sends both.
  const go = async (answer: string[]) => {
    begun.answers[position] = answer;
    if (!isLast) return turnTo(position + 1);
    // Disables the form while the request runs, so that nothing is sent twice.
    setAnswered(true);
    setProblem("");
    const place = answerPlace(session, request);
    // `[[], ["Total"]]` goes out as a reply, `[[], []]` rejects the whole request.
    const hasAnswer = begun.answers.some((given) => given.length > 0);
    // The agent does not accept empty answers beside others, so it gets a note that the question was skipped.
    const answers = begun.answers.map((given, at) =>
      given.length === 0 && request.questions[at]?.custom ? [texts.passedOver()] : given,
    );
    try {
      await sendAnswer(layout, session, request.id, () =>
        hasAnswer
          ? host.request("question/reply", { ...place, answers })
          : host.request("question/reject", place),
      );
    } catch (error) {
      setProblem(errorMessage(error));
      setAnswered(false);
    }
  };
  const who = request.subagent ? `${request.subagent.name}: ` : "";
  return (
    <fieldset class="card asks" data-region aria-labelledby={id} onKeyDown={stepAlong}>
      <h2 id={id}>
        <Mark state="waits" />
        <span class="grow">
          {who}
          {questionTitle(question)}
        </span>
        {request.questions.length > 1 && (
          <span class="faint">{texts.position(position + 1, request.questions.length)}</span>
        )}
        {others > 0 && <span class="faint">{moreText(others)}</span>}
      </h2>
      <Choices
        key={position}
        question={question}
        given={begun.answers[position] ?? []}
        written={begun.own[position] ?? ""}
        keep={(answer, own) => {
          // Must not set state here: `Choices` calls this after each render, so a render caused by
          // it would never end.
          begun.answers[position] = answer;
          begun.own[position] = own;
          keepAnswer(layout, session, request, begun);
        }}
        isDisabled={isAnswered}
        submit={heard(go)}
        submitText={isLast ? texts.answer() : texts.next()}
        back={position > 0 ? () => turnTo(position - 1) : undefined}
      />
      {problem && (
        <p class="problem" role="alert">
          {problem}
        </p>
      )}
    </fieldset>
  );
}

interface ChoicesProps {
  question: Question;
  /**
   * Holds option labels and the person's own words together; what equals no label counts as their
   * own.
   */
  given: readonly string[];
  /** What stands in the field for one's own answer. */
  written: string;
  /** Gets an answer that has not been sent yet, and the field's text. */
  keep: (answer: string[], own: string) => void;
  isDisabled: boolean;
  submit: (answer: string[]) => void;
  submitText: string;
  back: (() => void) | undefined;
}

/**
 * Reads `given` and `written` on mount only, so another question needs another `key`.
 */
function Choices({ question, given, written, keep, isDisabled, submit, submitText, back }: ChoicesProps) {
  const { question: wording, options, multiple, custom } = question;
  // One shared name makes the radio for one's own answer exclude the options too.
  const name = useId();
  const labels = options.map(({ label }) => label);
  const [chosen, setChosen] = useState<readonly string[]>(given.filter((answer) => labels.includes(answer)));
  const [own, setOwn] = useState(written);
  // With labels Total and Imposto, a given `["Total", "ISO"]` selects Total and marks the own
  // answer as chosen. Without options the text field is the only answer, so it counts from the
  // start.
  const [isOwnChosen, setOwnChosen] = useState(
    options.length === 0 || given.some((answer) => !labels.includes(answer)),
  );
  const ownField = useRef<HTMLInputElement>(null);

  const choose = (label: string) => {
    if (!multiple) {
      setChosen([label]);
      // The text itself stays in `own`, so it is still there when the person returns to it.
      setOwnChosen(false);
    } else {
      setChosen(chosen.includes(label) ? chosen.filter((other) => other !== label) : [...chosen, label]);
    }
  };
  // Own text counts only while chosen and not blank. The set merges it with an equal label: Total
  // and " Total " give one entry.
  const answer = [...new Set([...chosen, ...(isOwnChosen && own.trim() !== "" ? [own.trim()] : [])])];
  // Before the next key, which may already lead elsewhere.
  useLayoutEffect(() => {
    if (!isDisabled) keep(answer, own);
  });
  const type = multiple ? "checkbox" : "radio";
  // As long as no option is chosen the form can't be sent, so Enter chooses one.
  const chooseByEnter = (event: KeyboardEvent) => {
    const field = event.target as HTMLInputElement;
    // Keys from the text field arrive here too; its type differs, so Enter there keeps its usual
    // effect.
    if (event.key !== "Enter" || answer.length > 0 || field.type !== type) return;
    event.preventDefault();
    field.click();
  };
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        if (answer.length > 0) submit(answer);
      }}
    >
      <fieldset disabled={isDisabled} onKeyDown={chooseByEnter}>
        {wording && wording !== questionTitle(question) && <legend>{wording}</legend>}
        {options.map(({ label, description }, index) => (
          <label key={`${index} ${label}`} class="option">
            <input type={type} name={name} checked={chosen.includes(label)} onChange={() => choose(label)} />
            <span>
              {label}
              {description && <small>{description}</small>}
            </span>
          </label>
        ))}
        {(custom || options.length === 0) && (
          <div class="option">
            {options.length > 0 && (
              <input
                type={type}
                name={name}
                aria-label={texts.ownAnswer()}
                checked={isOwnChosen}
                onChange={() => {
                  // A radio can't be switched off by pressing it again, a checkbox can.
                  setOwnChosen(multiple ? !isOwnChosen : true);
                  if (!multiple) setChosen([]);
                  ownField.current?.focus();
                }}
              />
            )}
            <input
              ref={ownField}
              class="own"
              aria-label={options.length > 0 ? texts.ownAnswer() : texts.yourAnswer()}
              placeholder={options.length > 0 ? texts.ownAnswer() : texts.yourAnswer()}
              value={own}
              onInput={(event) => {
                setOwn(event.currentTarget.value);
                // Typing is enough to choose one's own answer; in a single choice it also drops
                // the option.
                setOwnChosen(true);
                if (!multiple) setChosen([]);
              }}
            />
          </div>
        )}
      </fieldset>
      <div class="actions">
        <button type="submit" class="button main" disabled={isDisabled || answer.length === 0}>
          {submitText}
        </button>
        <button type="button" class="button quiet" disabled={isDisabled} onClick={() => submit([])}>
          {texts.skip()}
        </button>
        {back && (
          <button type="button" class="button" disabled={isDisabled} onClick={back}>
            {texts.back()}
          </button>
        )}
      </div>
    </form>
  );
}
