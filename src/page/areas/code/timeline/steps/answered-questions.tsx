import { asArray, asRecord, asString, parseJson, str } from "../../../../../shared/text/json-values.ts";
import type { ToolItem } from "../../../../store/session/turn.ts";
import { texts } from "../texts.ts";

interface AnsweredQuestion {
  question: string;
  /** Empty while the question is unanswered or when it was skipped. */
  answers: readonly string[];
}

/** The questions in this tool call, with the person's answers. */
export function questionsOf({ name, args, result }: ToolItem): AnsweredQuestion[] {
  if (!/^(?:ask|question|ask_user_question)$/i.test(name)) return [];
  const asked = asArray(args.questions) ?? [args];
  const output = result.value?.output ?? "";
  const given = asArray(asRecord(parseJson(output))?.answers)?.map(asRecord);
  // The harness's own question tool reports the answer in a sentence.
  const sentence = /^The person answered: ([\s\S]+)$/.exec(output)?.[1];
  return asked.flatMap((entry, index) => {
    const question = str(asRecord(entry)?.question) || str(asRecord(entry)?.header);
    if (question === "") return [];
    const answers = (asArray(given?.[index]?.answers) ?? [sentence]).flatMap((one) => asString(one) ?? []);
    return [{ question, answers }];
  });
}

export function AnsweredQuestions({ questions }: { questions: readonly AnsweredQuestion[] }) {
  return (
    <dl class="answered">
      {questions.map(({ question, answers }, index) => (
        <div key={index}>
          <dt>{question}</dt>
          <dd>{answers.join(", ") || texts.notAnswered()}</dd>
        </div>
      ))}
    </dl>
  );
}
