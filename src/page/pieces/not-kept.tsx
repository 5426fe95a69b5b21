import { text } from "../language.ts";
import { useWorkbench } from "../store/workbench.ts";

/** Says above a console why what is written there can't be stored at the moment. */
export function NotKept() {
  const { layout } = useWorkbench();
  const problem = layout.keepingProblem.value;
  if (!problem) return null;
  return (
    <p class="not-kept">
      {problem}{" "}
      {text(
        "O que você escreve ainda não está salvo e se perde se você fechar a janela.",
        "What you write is not saved yet, and is lost if you close the window.",
      )}
    </p>
  );
}
