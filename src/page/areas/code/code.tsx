import { useWorkbench } from "../../store/workbench.ts";
import { ConversationView } from "./conversation-view.tsx";
import { NewSession } from "./new-session/new-session.tsx";
import { texts } from "./texts.ts";
import "./code.css";

/** A conversation with the agent, or the place where one begins. */
export function Code() {
  const place = useWorkbench().go.place.value;
  if (place.tab !== "agent") return null;
  const { session } = place;
  const isNew = session.id.value === null && session.turns.value.length === 0;
  if (!isNew) return <ConversationView key={session} session={session} />;
  return (
    <>
      <header class="bar">
        <h1>{texts.untitled()}</h1>
      </header>
      <NewSession key={session} session={session} />
    </>
  );
}
