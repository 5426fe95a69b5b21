import { useEffect, useId, useRef, useState } from "preact/hooks";
import type { Question, QuestionRequest } from "../../../../shared/interactions/interaction-requests.ts";
import { errorMessage } from "../../../../shared/text/error-message.ts";
import type { Session } from "../../../store/session/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { announce } from "../../../ui/announce.tsx";
import { stepAlong } from "../../../ui/keyboard/button-row.ts";
import { Mark } from "../../../ui/mark.tsx";
import { useDeafStart } from "./deaf-start.ts";
import { texts } from "./texts.ts";

interface QuestionProps {
  session: Session;
  request: QuestionRequest;
  others: number;
}

/** How far somebody has come with a card, for when they come back from another session. */
interface Begun {
  position: number;
  answers: string[][];
}

const begunCards = new WeakMap<QuestionRequest, Begun>();

function begunOf(request: QuestionRequest): Begun {
  const begun = begunCards.get(request) ?? { position: 0, answers: request.questions.map(() => []) };
  begunCards.set(request, begun);
  return begun;
}

/** One question at a time; all answers go back together. */
export function QuestionCard({ request, others }: QuestionProps) {
  const { host } = useWorkbench();
  const id = useId();
  const heard = useDeafStart();
  const begun = begunOf(request);
  const [position, setPosition] = useState(begun.position);
  const [isAnswered, setAnswered] = useState(false);
  const [problem, setProblem] = useState("");
  const question = request.questions[position];
  if (!question) return null;
  const isLast = position === request.questions.length - 1;

  const turnTo = (next: number) => {
    begun.position = next;
    setPosition(next);
    // The card around it stays, so nobody would read it out.
    const { question = "", header = "" } = request.questions[next] ?? {};
    announce(question || header);
  };
  const go = async (answer: string[]) => {
    begun.answers[position] = answer;
    if (!isLast) return turnTo(position + 1);
    setAnswered(true);
    setProblem("");
    const place = { sessionId: request.sessionID, requestID: request.id };
    const hasAnswer = begun.answers.some((given) => given.length > 0);
    // Beside answers the agent takes no silence: it is told what was passed over.
    const answers = begun.answers.map((given, at) =>
      given.length === 0 && request.questions[at]?.custom ? [texts.passedOver()] : given,
    );
    try {
      if (hasAnswer) await host.request("question/reply", { ...place, answers });
      else await host.request("question/reject", place);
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
          {titleOf(question)}
        </span>
        {request.questions.length > 1 && (
          <span class="faint">{texts.position(position + 1, request.questions.length)}</span>
        )}
        {others > 0 && <span class="faint">{texts.more(others)}</span>}
      </h2>
      <Choices
        key={position}
        question={question}
        given={begun.answers[position] ?? []}
        keep={(answer) => {
          begun.answers[position] = answer;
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

/** The short header, unless it is but the beginning of the question. */
function titleOf({ header, question }: Question): string {
  const isBeginning = question.startsWith(header.replace(/(…|\.{3})$/, "").trimEnd());
  return header && !isBeginning ? header : question || header;
}

interface ChoicesProps {
  question: Question;
  given: readonly string[];
  /** Told of an answer that is not sent yet. */
  keep: (answer: string[]) => void;
  isDisabled: boolean;
  submit: (answer: string[]) => void;
  submitText: string;
  back: (() => void) | undefined;
}

function Choices({ question, given, keep, isDisabled, submit, submitText, back }: ChoicesProps) {
  const { question: wording, options, multiple, custom } = question;
  const name = useId();
  const labels = options.map(({ label }) => label);
  const [chosen, setChosen] = useState<readonly string[]>(given.filter((answer) => labels.includes(answer)));
  const [own, setOwn] = useState(given.find((answer) => !labels.includes(answer)) ?? "");
  const [isOwnChosen, setOwnChosen] = useState(own !== "" || options.length === 0);
  const ownField = useRef<HTMLInputElement>(null);

  const choose = (label: string) => {
    if (!multiple) {
      setChosen([label]);
      setOwnChosen(false);
    } else {
      setChosen(chosen.includes(label) ? chosen.filter((other) => other !== label) : [...chosen, label]);
    }
  };
  const answer = [...new Set([...chosen, ...(isOwnChosen && own.trim() !== "" ? [own.trim()] : [])])];
  useEffect(() => {
    if (!isDisabled) keep(answer);
  });
  const type = multiple ? "checkbox" : "radio";
  // The second click of a double one would skip the next question too.
  const skip = ({ detail }: MouseEvent) => {
    if (detail < 2) submit([]);
  };
  // While nothing is chosen, the form has nothing to send and would let the key pass in silence.
  const chooseByEnter = (event: KeyboardEvent) => {
    const field = event.target as HTMLInputElement;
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
        {wording && wording !== titleOf(question) && <legend>{wording}</legend>}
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
        <button type="button" class="button quiet" disabled={isDisabled} onClick={skip}>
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
